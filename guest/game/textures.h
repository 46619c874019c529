/* The game's textures, worked out when it starts. */
#ifndef TEXTURES_H
#define TEXTURES_H

#include "drawing.h"

extern struct texture asphalt; /* half of a road's width is marked by a dashed line */
extern struct texture tree;    /* with holes around it */
extern struct texture sign;    /* with writing on it */
extern struct texture window;  /* an opaque frame around half-transparent panes */

void textures_make(void);

#endif
