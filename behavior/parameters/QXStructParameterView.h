#pragma once

#include "Sources/QXTypes.h"

struct QXStructDescription;

/// The members of a parameter whose type is a structure; each has a parameter of its own. Valid until the
/// parameter changes its type or goes.
class QXStructParameterView
{
public:
    /// Null and other types have no members.
    explicit QXStructParameterView(QXParameter* structure, bool refresh = true);

    int GetMemberCount() const;
    const char* GetMemberName(int index) const;
    QXParameter* GetMember(int index) const;

private:
    QXEngineContext* context = nullptr;
    const QXStructDescription* description = nullptr;
    const void* memberIds = nullptr; ///< one after the other
};
