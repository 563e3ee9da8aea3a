/*
 * Shapes: points, lines and areas with z and m values, circles, ellipses and wedges, with
 * annotation and CAD data.
 */
#ifndef KOB_SHAPE_H
#define KOB_SHAPE_H

#include "kob/coordref.h"
#include "kob/types.h"

typedef struct GX_POINT {
  double x, y;
} GX_POINT;

typedef struct GX_KOBPOINT {
  double x, y, z, m;
} GX_KOBPOINT;

struct GX_ENVELOPE {
  double minx, miny, maxx, maxy;
};

/* A point and an envelope in system units. */
typedef struct GX_SYSTEM_POINT {
  int64_t x, y;
} GX_SYSTEM_POINT;

typedef struct GX_SYSTEM_ENVELOPE {
  int64_t minx, miny, maxx, maxy;
} GX_SYSTEM_ENVELOPE;

/* What a shape is. A shape of several parts has its single-part code plus GX_MULTIPART. */
enum {
  GX_NIL = 0,
  GX_POINT_SHAPE = 1,
  GX_LINE = 2,        /* may cross itself */
  GX_SIMPLE_LINE = 4, /* may not */
  GX_AREA = 8,
  GX_MULTIPART = 256
};

/*
 * A curve kept by its parameters. Lengths are in system units, angles in radians.
 */
enum {
  GX_PARAMETRIC_NONE = 0,
  GX_PARAMETRIC_CIRCLE = 1,
  GX_PARAMETRIC_ELLIPSE = 2,
  GX_PARAMETRIC_WEDGE = 3
};
enum { GX_PARAMETRIC_HAS_Z = 1, GX_PARAMETRIC_HAS_M = 2 };

typedef struct PARAMETRIC_SHAPE {
  uint32_t type;
  uint16_t flags;
  int64_t x, y, z, m;   /* the centre */
  __extension__ union { /* in C99, too, where compilers would warn of it */
    struct {
      int64_t radius;
      int32_t num_pts; /* of the polygon or line that stands for the curve */
    } circle;
    struct {
      int64_t semi_major_axis, semi_minor_axis;
      double angle;
      int32_t num_pts;
    } ellipse;
    struct {
      double start_angle, end_angle;
      int64_t outer_radius, inner_radius;
      int32_t num_pts;
    } wedge;
  };
} PARAMETRIC_SHAPE;
GX_RECORD_SIZE(PARAMETRIC_SHAPE, 80);
GX_FIELD_AT(PARAMETRIC_SHAPE, circle, 40);
GX_FIELD_AT(PARAMETRIC_SHAPE, circle.num_pts, 48);
GX_FIELD_AT(PARAMETRIC_SHAPE, ellipse.num_pts, 64);
GX_FIELD_AT(PARAMETRIC_SHAPE, wedge.num_pts, 72);

/* How the interior, boundary and exterior of one shape lie to those of another. */
typedef struct GX_CBM_INFO {
  int32_t primary_entity_type, secondary_entity_type;
  int32_t mask;
  int32_t sectdims[3][3]; /* dimensions of the intersections */
} GX_CBM_INFO;

/* A point that a point table found. */
typedef struct GX_SNAPPED_POINT {
  double x, y, z;
  uint32_t mask;
} GX_SNAPPED_POINT;

typedef struct GX_ANNO GX_ANNO;
typedef struct GX_CAD GX_CAD;

enum { GX_SHAPE_IS_PARAMETRIC = 0x100 };

/*
 * A shape. Its arrays are malloc's and hold one entry per point; a point that only separates two
 * parts counts as one.
 */
typedef struct GX_SHAPE {
  char tag[4]; /* of a shape in use; zero once it is freed */
  uint32_t library_flags;
  int64_t feature_id;
  int32_t num_points;
  int16_t entity_type;
  uint8_t check_flags;
  uint8_t reserved23;
  GX_SYSTEM_ENVELOPE envelope;
  int64_t min_z, max_z, min_m, max_m;
  double area, length;
  GX_SYSTEM_POINT* points;
  int64_t* z;               /* null without z values */
  int64_t* m;               /* null without measures */
  int32_t allocated_points; /* the room of all three */
  uint16_t parametric_flags;
  GX_COORDREF* coordref; /* its own, never null */
  PARAMETRIC_SHAPE* parametric;
  void* sorted_points; /* a cache of the shape library */
  /* Up to here it is the shape library's; 160 bytes cross the channel as a block. */
  int32_t compressed_size; /* bytes allocated for: */
  uint8_t* compressed;     /* the compressed feature, or null */
  GX_ANNO* anno;
  GX_CAD* cad;
} GX_SHAPE;
GX_RECORD_SIZE(GX_SHAPE, 192);
GX_FIELD_AT(GX_SHAPE, envelope, 24);
GX_FIELD_AT(GX_SHAPE, area, 88);
GX_FIELD_AT(GX_SHAPE, points, 104);
GX_FIELD_AT(GX_SHAPE, allocated_points, 128);
GX_FIELD_AT(GX_SHAPE, parametric_flags, 132);
GX_FIELD_AT(GX_SHAPE, coordref, 136);
GX_FIELD_AT(GX_SHAPE, sorted_points, 152);
GX_FIELD_AT(GX_SHAPE, compressed_size, 160);
GX_FIELD_AT(GX_SHAPE, anno, 176);

typedef struct GX_ANNO_ALIGNMENT {
  int32_t tlSkip; /* entries in use of the two arrays */
  int32_t Align;  /* 0 to 4 */
  int16_t tskip[20];
  int16_t tapos[20];
  double X_user, Y_user;
} GX_ANNO_ALIGNMENT;
GX_RECORD_SIZE(GX_ANNO_ALIGNMENT, 104);

/* Text placed on the map with a shape. */
struct GX_ANNO {
  char tag[4]; /* "AnO" */
  int32_t level;
  int32_t symbol;
  int32_t justification; /* 1 upper left to 9 lower right, line by line */
  double height, gap_ratio;
  double x_offset, y_offset;
  WChar text[255];
  GX_SHAPE* leader_line; /* this and the next are shapes without annotation or CAD, or null */
  GX_SHAPE* placement;
  GX_ANNO_ALIGNMENT* alignment;
};
GX_RECORD_SIZE(GX_ANNO, 584);
GX_FIELD_AT(GX_ANNO, text, 48);
GX_FIELD_AT(GX_ANNO, leader_line, 560);

/* Bytes of a CAD system, kept and carried with a shape but never looked into. */
struct GX_CAD {
  char tag[4]; /* "CaD" */
  int32_t data_size;
  int32_t capacity;
  uint8_t* data;
};
GX_RECORD_SIZE(GX_CAD, 24);
GX_FIELD_AT(GX_CAD, data, 16);

/*
 * Functions. A status is GXE_SUCCESS or a GXE_ code; a null shape gives GXE_BAD_SHAPE. Questions
 * (GX_shape_is_..., GX_shape_has_...) answer 1 or 0, and 0 for a null shape.
 *
 * A result goes into a shape that the caller has made. Geometry that is new keeps that shape's
 * coordinate reference and drops its annotation and CAD data; geometry that comes from other shapes
 * brings the reference of the first of them and, when there is just one, a copy of its annotation.
 * After a failure all stays.
 */

/*
 * A shape without points, with a copy of the reference. Null stands for an empty one, in which
 * coordinates are rounded to whole numbers and layers refuse the shape.
 */
GX_API int32_t GX_shape_create(const GX_COORDREF* coord_ref, GX_SHAPE** shape);
GX_API void GX_shape_free(GX_SHAPE* shape);
GX_API int32_t GX_shape_duplicate(const GX_SHAPE* src_shape, GX_SHAPE* tgt_shape);
/* For the arrays of shapes that some functions give. Their elements can't be freed alone. */
GX_API void GX_shape_free_array(int32_t num_shapes, GX_SHAPE** shapelist);

/* Attachments. A shape has copies of its own; null takes them away. GXE_NO_ANNOTATION and
 * GXE_NO_CAD when there is none to get. */
GX_API int32_t GX_shape_get_anno(const GX_SHAPE* shape, GX_ANNO* anno);
GX_API int32_t GX_shape_set_anno(GX_SHAPE* shape, const GX_ANNO* anno);
GX_API int32_t GX_shape_has_anno(const GX_SHAPE* shape);
GX_API int32_t GX_shape_get_cad(const GX_SHAPE* shape, GX_CAD* cad);
GX_API int32_t GX_shape_set_cad(GX_SHAPE* shape, const GX_CAD* cad);
GX_API int32_t GX_shape_has_cad(const GX_SHAPE* shape);
GX_API int32_t GX_cad_create(GX_CAD** cad);
GX_API void GX_cad_free(GX_CAD* cad);

/*
 * Annotations. A record that is none gives GXE_BAD_ANNO.
 */
GX_API int32_t GX_anno_create(GX_ANNO** anno);
GX_API void GX_anno_free(GX_ANNO* anno);
GX_API int32_t GX_anno_duplicate(const GX_ANNO* src_anno, GX_ANNO* tgt_anno);
GX_API int32_t GX_anno_get_alignment(const GX_ANNO* annotation, int32_t* alignment); /* 0 to 4 */
GX_API int32_t GX_anno_set_alignment(GX_ANNO* annotation, int32_t alignment);
GX_API int32_t GX_anno_get_justification(const GX_ANNO* anno, int32_t* justification);
GX_API int32_t GX_anno_set_justification(GX_ANNO* anno, int32_t justification);
GX_API int32_t GX_anno_get_level(const GX_ANNO* anno, int32_t* level);
GX_API int32_t GX_anno_set_level(GX_ANNO* anno, int32_t level);
GX_API int32_t GX_anno_get_symbol(const GX_ANNO* anno, int32_t* symbol);
GX_API int32_t GX_anno_set_symbol(GX_ANNO* anno, int32_t symbol);
GX_API int32_t GX_anno_get_offset(const GX_ANNO* anno, double* x_offset, double* y_offset);
GX_API int32_t GX_anno_set_offset(GX_ANNO* anno, double x_offset, double y_offset);
GX_API int32_t GX_anno_get_text_size(const GX_ANNO* anno, double* height, double* gap_ratio);
GX_API int32_t GX_anno_set_text_size(GX_ANNO* anno, double height, double gap_ratio);
/* At most 254 characters; the getters' buffers have 255 places. */
GX_API int32_t GX_anno_get_textW(const GX_ANNO* anno, WChar* text);
GX_API int32_t GX_anno_get_text(const GX_ANNO* anno, char* text);
GX_API int32_t GX_anno_set_textW(GX_ANNO* anno, const WChar* text);
GX_API int32_t GX_anno_set_text(GX_ANNO* anno, const char* text);
/* The line from the text to what it labels, and the line or area along which it is set. Both have
 * the same coordinate reference. A nil shape stands for none. */
GX_API int32_t GX_anno_get_leader(const GX_ANNO* anno, GX_SHAPE* leader);
GX_API int32_t GX_anno_set_leader(GX_ANNO* anno, const GX_SHAPE* leader);
GX_API int32_t GX_anno_get_placement(const GX_ANNO* anno, GX_SHAPE* placement);
GX_API int32_t GX_anno_set_placement(GX_ANNO* anno, const GX_SHAPE* placement);

#endif
