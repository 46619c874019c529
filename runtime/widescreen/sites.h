// Instructions at which the game computes for a picture of 4:3, by guest address: start-up hands the lists
// over, interpreted and compiled code ask here which list an instruction stands in. What it gets there is
// said in site_values.h. All addresses are compared as physical ones.
#pragma once

#include "board/cpu_context.h"
#include "board/game_sites.h"

#include <bitset>
#include <span>

using SiteAddresses = std::span<const u32>;

enum { WIDESCREEN_SITES_MAX = 256 }; // of each list; those behind them stay the game's own

void set_widescreen_bias_slti_range_sites(SiteAddresses bias, SiteAddresses slti, SiteAddresses range);
void set_widescreen_sites(SiteAddresses slti_lower);
void set_widescreen_bias_lower_sites(SiteAddresses addresses);
void set_widescreen_negsub_sites(SiteAddresses addresses);
void set_widescreen_vxrange_sites(SiteAddresses addresses);
void set_widescreen_depth_sites(SiteAddresses addresses);
void set_widescreen_plane_nx_sites(SiteAddresses addresses);
void set_widescreen_xclip_load_sites(SiteAddresses addresses);
void set_widescreen_branch_sites(SiteAddresses bltz, SiteAddresses bgez, SiteAddresses branch_keep);
void set_widescreen_clip_edge_x_load_sites(SiteAddresses addresses, i32 width); // 0 = 320
void set_widescreen_rescale_store_sites(SiteAddresses addresses);
void set_widescreen_screen_x_sites(SiteAddresses addresses);
void set_widescreen_a1_sites(SiteAddresses addresses);
void set_widescreen_nclip_sites(SiteAddresses keep, SiteAddresses exact);
void set_widescreen_sprite_functions(SiteAddresses entries);
void set_widescreen_bg2d_sites(const Bg2dDecl& background);

i32 widescreen_find_bias_site(u32 pc);        // ADDI, ADDIU: the bound moves out to the right
i32 widescreen_find_bias_lower_site(u32 pc);  // and to the left
i32 widescreen_find_slti_site(u32 pc);        // SLTI against the right edge
i32 widescreen_find_slti_lower_site(u32 pc);  // and against the left one
i32 widescreen_find_range_site(u32 pc);       // SLTIU against the width, of an x that was moved by a bias
i32 widescreen_find_vxrange_site(u32 pc);     // SLTIU against the width, of an x as it is
i32 widescreen_find_depth_site(u32 pc);       // SLTI, SLTIU against a depth
i32 widescreen_find_negsub_site(u32 pc);      // SUB, SUBU: how far an x lies beyond the left edge
i32 widescreen_find_plane_nx_site(u32 pc);    // LW: x of a side plane's normal
i32 widescreen_find_xclip_load_site(u32 pc);  // LW: the largest x that isn't clipped
i32 widescreen_find_clip_edge_site(u32 pc);   // LW, LH, LHU: a screen edge
i32 widescreen_find_bltz_site(u32 pc);        // BLTZ: beyond the left edge
i32 widescreen_find_bgez_site(u32 pc);        // BGEZ: not beyond it
i32 widescreen_find_branch_keep_site(u32 pc); // a branch that leaves a thing out
i32 widescreen_find_screen_x_site(u32 pc);    // BLTZ, SLTI, SLTIU: any of the tests above for a screen's x
i32 widescreen_find_a1_site(u32 pc);          // compares a side with the bound in a1
i32 widescreen_find_nclip_keep_site(u32 pc);  // a branch that leaves a triangle out by its winding
i32 widescreen_find_nclip_exact_site(u32 pc); // MFC2 of a triangle's winding
i32 widescreen_find_sprite_function(u32 pc);  // its argument is a sprite's packet
i32 widescreen_rescale_store_site(u32 pc);    // SH: x of a backdrop
i32 widescreen_get_clip_edge_width();
i32 widescreen_bg2d_offset(u32 pc); // what a column more on both sides adds to the instruction's result

// These stand for one instruction word: other code at the same place is none of theirs.
void set_widescreen_masked_reject_sites(std::span<const MaskedRejectDecl> sites);
void set_widescreen_keep_sites(std::span<const CullKeepDecl> sites);
void set_widescreen_angle_sites(std::span<const CullAngleDecl> sites);
void set_widescreen_signed_edge_sites(std::span<const SignedXBoundDecl> sites); // at most 64
const MaskedRejectDecl* widescreen_masked_reject_site(u32 pc, u32 word);
const CullKeepDecl* widescreen_keep_site(u32 pc, u32 word);
i32 widescreen_angle_site(u32 pc, u32 word, i32* angle);
i32 widescreen_signed_edge_site(u32 pc, u32 word);

// Code that no list names, such as code loaded later: the interpreter knows tests against the screen's edges
// by the sizes they compare with.
void set_widescreen_clip_compare_lists(SiteAddresses widths, SiteAddresses heights); // at most 8 of each
void set_widescreen_auto_detect(int sites, int anchors);
void set_widescreen_anchor_shift_mode(int by_margin);
i32 widescreen_auto_detect_enabled();
i32 widescreen_anchor_mode_active(); // elements of the user interface move to the edges
i32 widescreen_clip_compare_in_list_a(u32 immediate);
i32 widescreen_words_hold_clip_pair(const u32* words, u32 count);
i32 widescreen_match_store_site(const u32* words, u32 count, u32 index); // the BLTZ at `index`

// Most instructions are no site: a bit, shared by all addresses with the same last digits, tells it.
enum { SITE_MARKS = 4096 };
extern std::bitset<SITE_MARKS> site_marks;
extern i32 interpreter_sites_on; // there may be one at all
inline bool widescreen_may_be_site(u32 pc) { return site_marks[pc >> 2 & (SITE_MARKS - 1)]; }
void interpreter_sites_update(); // due when something else than a list changes what can be one
