/* The loading screen: what is being read, and how much of it is there. */
#ifndef LOADING_H
#define LOADING_H

void loading_show(const char* name, int done, int all);

#endif
