/*
 * Compresses and decompresses JPEG images between the caller's buffers with libjpeg. A begin
 * function creates the library's object and sets the mode, encode or decode may then run for many
 * images, and end or close destroys the object. Errors inside the library jump back to the setjmp
 * in run, which turns them into false; the image is then aborted and the object stays usable for
 * the next. Tables and buffer managers live in the object's permanent memory, so each image sets
 * them anew.
 */
#include "base/codec/jpeg_stream.h"

#include <jerror.h>

#include <initializer_list>

namespace {

enum Mode : int32_t { kIdle, kCompressing, kDecompressing };

// --- Errors --------------------------------------------------------------------------------------

// The library can't go on after an error, and this function must not return to it.
[[noreturn]] void give_up(j_common_ptr library) {
  library->err->output_message(library);
  // Lands in the run that is still on the stack, so library calls that can fail belong inside one.
  longjmp(static_cast<JPGC_STATE*>(library->client_data)->failed, 1);
}

// The library would fill up a damaged image with grey and go on.
void take_message(j_common_ptr library, int level) {
  // Negative levels are warnings about damaged data and end the image. The others only trace
  // progress and are dropped.
  if (level < 0) give_up(library);
}

// Calls the library until it is done (true) or one of its functions fails. Nothing that `calls`
// makes may need a destructor.
template <typename Calls>
bool run(JPGC_STATE* jpeg, Calls calls) {
  // setjmp gives 0 at first and 1 when give_up jumps here. It stands in this function because its
  // frame must outlive the calls.
  if (setjmp(jpeg->failed)) return false;
  return calls();
}

void install_errors(JPGC_STATE* jpeg, j_common_ptr library) {
  library->err = jpeg_std_error(&jpeg->errors);
  jpeg->errors.error_exit = give_up;
  jpeg->errors.emit_message = take_message;
  library->client_data = jpeg;
}

// --- Where images go and come from ---------------------------------------------------------------

// In the library's own memory, made at the first use.
template <typename Manager, typename Library, typename Slot>
Manager* manager(Library* library, Slot*& slot) {
  // Permanent memory lasts until the object is destroyed, also through an abort, so later images
  // find the slot filled.
  if (!slot)
    slot = static_cast<Slot*>(library->mem->alloc_small(reinterpret_cast<j_common_ptr>(library),
                                                        JPOOL_PERMANENT, sizeof(Manager)));
  return static_cast<Manager*>(slot);
}

struct BufferDestination : jpeg_destination_mgr {
  JOCTET* buffer;
  size_t capacity;
  uint32_t* written;
};

void mem_init_destination(j_compress_ptr library) {
  auto* to = static_cast<BufferDestination*>(library->dest);
  to->next_output_byte = to->buffer;
  to->free_in_buffer = to->capacity;
}

// FALSE makes jpeg_write_scanlines return 0; where the library can't pause, as in headers, it
// raises an error instead. It calls this as soon as the last byte is used, so an image that fills
// the buffer exactly fails too.
boolean mem_empty_output_buffer(j_compress_ptr) {
  std::fputs("mem_empty_output_buffer: full\n", stderr);
  return FALSE;
}

// Called by jpeg_finish_compress. With a capacity of 1000 and 400 bytes left, 600 were written.
void mem_term_destination(j_compress_ptr library) {
  auto* to = static_cast<BufferDestination*>(library->dest);
  *to->written = static_cast<uint32_t>(to->capacity - to->free_in_buffer);
}

void jpeg_buffer_dest(j_compress_ptr library, void* buffer, size_t capacity, uint32_t* written) {
  auto* to = manager<BufferDestination>(library, library->dest);
  to->init_destination = mem_init_destination;
  to->empty_output_buffer = mem_empty_output_buffer;
  to->term_destination = mem_term_destination;
  to->buffer = static_cast<JOCTET*>(buffer);
  to->capacity = capacity;
  to->written = written;
}

void mem_init_source(j_decompress_ptr) {}  // all of it is there

// The reading calls then report that they are suspended, and JPGC_decode takes that as a failure,
// so a cut image is not padded.
boolean mem_fill_input_buffer(j_decompress_ptr) {
  return FALSE;  // nothing more will come
}

void mem_skip_input_data(j_decompress_ptr library, long count) {
  jpeg_source_mgr& from = *library->src;
  if (count <= 0) return;
  // A skip can't report failure by a return value. ERREXIT ends in give_up and never comes back.
  if (static_cast<size_t>(count) > from.bytes_in_buffer) ERREXIT(library, JERR_INPUT_EOF);
  from.next_input_byte += count;
  from.bytes_in_buffer -= static_cast<size_t>(count);
}

void jpeg_buffer_src(j_decompress_ptr library, const void* buffer, size_t size) {
  auto* from = manager<jpeg_source_mgr>(library, library->src);
  from->init_source = mem_init_source;
  from->fill_input_buffer = mem_fill_input_buffer;
  from->skip_input_data = mem_skip_input_data;
  from->resync_to_restart = jpeg_resync_to_restart;
  from->term_source = [](j_decompress_ptr) {};
  from->next_input_byte = static_cast<const JOCTET*>(buffer);
  from->bytes_in_buffer = size;
}

// --- Huffman tables ------------------------------------------------------------------------------

// Tables that count as sent are not written.
void jpeg_suppress_huff_tables(j_compress_ptr library, bool suppress) {
  for (auto& tables : {library->dc_huff_tbl_ptrs, library->ac_huff_tbl_ptrs})
    for (int i = 0; i < NUM_HUFF_TBLS; ++i)
      if (tables[i]) tables[i]->sent_table = suppress;
}

// The tables of ISO/IEC 10918-1, annex K.3, for grey and for colour. The compressor has them.
struct StandardTables {
  JHUFF_TBL dc[2], ac[2];

  StandardTables() {
    jpeg_error_mgr errors;
    jpeg_compress_struct library;
    library.err = jpeg_std_error(&errors);
    jpeg_create_compress(&library);
    library.input_components = 1;
    library.in_color_space = JCS_GRAYSCALE;
    // Puts the standard tables in place, and needs the components and colour space set before.
    // Nothing is compressed, so no destination is needed.
    jpeg_set_defaults(&library);
    for (int i = 0; i < 2; ++i) {
      // Copies the table itself, since the original goes with the library's object below.
      dc[i] = *library.dc_huff_tbl_ptrs[i];
      ac[i] = *library.ac_huff_tbl_ptrs[i];
    }
    jpeg_destroy_compress(&library);
  }
};

// The library fills in missing tables by itself, but keeps those of the image before.
void jpeg_std_huff_tables_decompress(j_decompress_ptr library) {
  // Built at the first call and then shared; other threads wait while one builds it.
  static const StandardTables standard;
  const auto put = [&](JHUFF_TBL*& slot, const JHUFF_TBL& table) {
    if (!slot) slot = jpeg_alloc_huff_table(reinterpret_cast<j_common_ptr>(library));
    *slot = table;
  };
  for (int i = 0; i < 2; ++i) {
    put(library->dc_huff_tbl_ptrs[i], standard.dc[i]);
    put(library->ac_huff_tbl_ptrs[i], standard.ac[i]);
  }
}

template <typename Library>
int32_t begin(JPGC_STATE* jpeg, Mode mode, Library* library, void (*create)(Library*)) {
  // Comes before creation, which can already fail. The library keeps the error manager and
  // client_data when it clears the rest of the object.
  install_errors(jpeg, reinterpret_cast<j_common_ptr>(library));
  if (!run(jpeg, [=] { return create(library), true; })) return JPGC_NO_MEMORY;
  // Set only after success, so that JPGC_close never destroys an object that was not created.
  jpeg->mode = mode;
  return 0;
}

int32_t end(JPGC_STATE* jpeg, Mode mode) {
  if (jpeg->mode != mode) return JPGC_REFUSED;
  JPGC_close(jpeg);
  return 0;
}

}  // namespace

void JPGC_init(JPGC_STATE* jpeg) {
  *jpeg = {};
}

int32_t JPGC_encode_begin(JPGC_STATE* jpeg) {
  // jpeg_create_compress is a macro, which has no address to pass, hence the lambda.
  return begin<jpeg_compress_struct>(jpeg, kCompressing, &jpeg->compressor,
                                     [](j_compress_ptr c) { jpeg_create_compress(c); });
}

int32_t JPGC_decode_begin(JPGC_STATE* jpeg) {
  return begin<jpeg_decompress_struct>(jpeg, kDecompressing, &jpeg->decompressor,
                                       [](j_decompress_ptr d) { jpeg_create_decompress(d); });
}

int32_t JPGC_encode(JPGC_STATE* jpeg, void* out, uint32_t* out_size, const void* in,
                    int32_t components, int32_t width, int32_t height, int32_t quality,
                    bool leave_out_tables) {
  if (jpeg->mode != kCompressing || quality < 0 || quality > 100) return JPGC_REFUSED;
  const j_compress_ptr c = &jpeg->compressor;
  const bool done = run(jpeg, [=] {
    jpeg_buffer_dest(c, out, *out_size, out_size);
    c->image_width = static_cast<JDIMENSION>(width);
    c->image_height = static_cast<JDIMENSION>(height);
    c->input_components = components;
    c->in_color_space = components == 3 ? JCS_RGB : JCS_GRAYSCALE;
    jpeg_set_defaults(c);
    // Quality 0 leaves the library's default from jpeg_set_defaults.
    if (quality > 0) jpeg_set_quality(c, quality, TRUE);
    // Colours keep their full resolution.
    c->comp_info[0].h_samp_factor = c->comp_info[0].v_samp_factor = 1;
    jpeg_suppress_huff_tables(c, leave_out_tables);
    // FALSE respects the marks set just above; TRUE would mark all tables as unsent and write them
    // anyway.
    jpeg_start_compress(c, FALSE);
    const size_t row_size = static_cast<size_t>(width) * static_cast<size_t>(components);
    while (c->next_scanline < c->image_height) {
      // The library counts the rows it took. With 100 pixels of 3 components, row 2 starts at byte
      // 600. It only reads them, so the cast does no harm.
      auto* row = static_cast<JSAMPLE*>(const_cast<void*>(in)) + c->next_scanline * row_size;
      // No row is taken when the buffer is full, and without this check the loop would not end.
      if (jpeg_write_scanlines(c, &row, 1) == 0) return false;
    }
    jpeg_finish_compress(c);
    return true;
  });
  // Frees what belongs to the image and makes the object ready for another.
  if (!done) jpeg_abort_compress(c);
  return done ? 0 : JPGC_FAILED;
}

int32_t JPGC_decode(JPGC_STATE* jpeg, void* out, uint32_t* out_size, const void* in,
                    uint32_t in_size) {
  if (jpeg->mode != kDecompressing) return JPGC_REFUSED;
  const j_decompress_ptr d = &jpeg->decompressor;
  const bool done = run(jpeg, [=] {
    jpeg_buffer_src(d, in, in_size);
    // Has to come before the header is read, so that tables in the image replace the standard
    // ones.
    jpeg_std_huff_tables_decompress(d);
    if (jpeg_read_header(d, TRUE) != JPEG_HEADER_OK) return false;
    // Gives the output size before jpeg_start_decompress, so an image without room is refused
    // before any decoding.
    jpeg_calc_output_dimensions(d);
    // 64 bits, as 65500 x 65500 pixels of 3 components need about 12.9 billion bytes.
    const uint64_t row_size =
        uint64_t{d->output_width} * static_cast<uint64_t>(d->out_color_components);
    const uint64_t size = row_size * d->output_height;
    if (size > *out_size || !jpeg_start_decompress(d)) return false;
    while (d->output_scanline < d->output_height) {
      JSAMPLE* row = static_cast<JSAMPLE*>(out) + d->output_scanline * row_size;
      if (jpeg_read_scanlines(d, &row, 1) == 0) return false;
    }
    // Fails when the data stops before the end marker. `out_size` changes only after this, so a
    // failure leaves it as it was.
    if (!jpeg_finish_decompress(d)) return false;
    *out_size = static_cast<uint32_t>(size);
    return true;
  });
  if (!done) jpeg_abort_decompress(d);
  return done ? 0 : JPGC_FAILED;
}

int32_t JPGC_encode_end(JPGC_STATE* jpeg) {
  return end(jpeg, kCompressing);
}

int32_t JPGC_decode_end(JPGC_STATE* jpeg) {
  return end(jpeg, kDecompressing);
}

// Does nothing when idle, so it may follow an end function or another close. It reads the mode, so
// the state must have been initialized.
void JPGC_close(JPGC_STATE* jpeg) {
  if (jpeg->mode == kCompressing) jpeg_destroy_compress(&jpeg->compressor);
  if (jpeg->mode == kDecompressing) jpeg_destroy_decompress(&jpeg->decompressor);
  jpeg->mode = kIdle;
}
