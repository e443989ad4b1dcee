// The list that leads the runtime to all interfaces of the library.
#pragma once
#include "platform/platform.h"

extern const ProxyFileInfo* proxyFileList[];
