#pragma once

class QXObject;

/// What the engine core asks of body parts, whose class it doesn't know.
class QXCharacterPart
{
public:
    /// The character that the part belongs to, or null.
    virtual QXObject* GetOwningCharacter() const = 0;

protected:
    ~QXCharacterPart() = default;
};
