/*
 * Blends two neighbouring keys by a fraction, with an overload that sends quaternions through
 * slerp instead of a plain weighted difference.
 */
#include "animation/controllers/QXLinearControllers.h"

template <class T>
static T Blend(const T& from, const T& to, float fraction)
{
    return from + fraction * (to - from);
}

static JxQuat Blend(const JxQuat& from, const JxQuat& to, float fraction)
{
    JxQuat blended;
    return JxQuatSlerp(blended, fraction, from, to);
}

template <class Key>
typename Key::Value QXLinearController<Key>::Interpolate(int key, float fraction)
{
    // key is the later of the two keys, so it has to be at least 1.
    return Blend(this->keys[key - 1].value, this->keys[key].value, fraction);
}

template class QXLinearController<QXFloatKey>;
template class QXLinearController<QXVectorKey>;
template class QXLinearController<QXQuatKey>;
