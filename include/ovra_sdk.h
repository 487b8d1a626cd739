/* For extension code that adds objects and functions of its own to the library. */
#pragma once

#include "sdk/arrays.h"
#include "sdk/calls.h"
#include "sdk/locks.h"
#include "sdk/objects.h"
#include "sdk/user_data.h"
