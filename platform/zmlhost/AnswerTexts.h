#pragma once

#include <string>
#include <vector>

#include "CContentFinder.h"

// {"faceNum":1,"facePos":[[x,y,width,height]]}
std::string WriteFaces(const std::vector<vision::Box>& faces);
// {"ContentNum":1,"ContentPos":[[left,top,right,bottom,score,category]]}
std::string WriteContents(const std::vector<vision::Content>& contents);
