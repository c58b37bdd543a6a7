/*
 * Acts as its own filter during the pick, and answers 1 to every right click.
 */
#include "maxplugin/GetMorphNode.h"

PickNodeCallback* GetMorphNode::GetFilter()
{
    return this;
}

int GetMorphNode::RightClick(Interface*, void*)
{
    return 1;
}
