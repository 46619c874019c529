/* Unpacks a movie frame's bits into the run-level codes that the movie decoder takes. */
#ifndef MOVIE_CODES_H
#define MOVIE_CODES_H

/* `frame` begins with the frame's own header. Answers the half-words written to `codes`: a multiple of 64, so
 * that DMA moves them in whole blocks, or 0 for a frame that isn't one. */
int movie_unpack(const unsigned short* frame, int frame_halves, int blocks, unsigned short* codes, int room);

#endif
