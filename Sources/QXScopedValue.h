#pragma once

/// Gives a variable another value until the scope ends, also by an exception.
template <typename T>
class QXScopedValue
{
public:
    QXScopedValue(T& target, T value) : target(target), previous(target) { target = value; }
    ~QXScopedValue() { target = previous; }
    QXScopedValue(const QXScopedValue&) = delete;
    QXScopedValue& operator=(const QXScopedValue&) = delete;

private:
    T& target;
    T previous;
};
