#pragma once

/// Sets the size of an array whose new elements get a value. Without elements it keeps no storage.
template <class Array, class Value>
void ResizeFilled(Array& array, int count, const Value& value)
{
    const int oldCount = array.Count();
    if (count > 0)
        array.Resize(count);
    else
        array.Free();
    for (int i = oldCount; i < count; ++i)
        array[i] = value;
}
