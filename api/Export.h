// What the library offers to the host application; everything else stays inside.
#pragma once
#define HALVERN_API [[gnu::visibility("default")]]
