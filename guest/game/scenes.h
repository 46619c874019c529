/* The tour: each scene shows one part of the console. Those that calculate print a checksum, by which two
 * runs can be compared. */
#ifndef SCENES_H
#define SCENES_H

#include "bios_calls.h"

/* Outside programs write a scene's number plus 1 into `request`; the game answers in the rest. */
struct scene_status {
    u32 request;
    u32 finished; /* how many scenes have ended */
    u32 scene;
    u32 checksum;
};
extern struct scene_status scene_status;

/* The list of scenes, until the player goes back. */
void scenes_tour(void);
void scenes_show_card(void);

/* Starts the scene that an outside program or SELECT with another button asks for; 0 when there is none. */
int scenes_serve_request(void);

/* One picture of a scene: its name, what is drawn already, and what the buttons do. 0 when the player wants
 * to leave, with circle or START. */
int scene_show(const char* help);
#define HELP_LEAVE "\2 BACK"

/* The same for so many pictures, or until a button is pressed, over `draw`. */
void scene_hold(int pictures, void (*draw)(void));

/* The scenes, each in the file of its subject. */
u32 scene_compute(void);
u32 scene_picture(void);
u32 scene_disc(void);
u32 scene_cards(void);
u32 scene_sound(void);
u32 scene_movie(void);
u32 scene_texts(void);
u32 scene_textures(void);
u32 scene_input(void);
u32 scene_tone(void);

static inline u32 checksum_add(u32 sum, u32 value) { return (sum ^ value) * 16777619u; }
#define CHECKSUM_START 2166136261u

#endif
