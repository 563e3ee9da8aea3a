#include "base/codec/jp2_stream.h"

#include <openjpeg.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <memory>
#include <span>

namespace {

enum Jp2Mode : int32_t { kJp2Idle, kEncoding, kDecoding };

using Codec = std::unique_ptr<opj_codec_t, decltype(&opj_destroy_codec)>;
using Stream = std::unique_ptr<opj_stream_t, decltype(&opj_stream_destroy)>;
using Image = std::unique_ptr<opj_image_t, decltype(&opj_image_destroy)>;

// What an image's samples are. Pixel types are their bits times 8, + 1 when they are signed.
struct Samples {
  uint32_t bits;
  bool is_signed;

  explicit Samples(int32_t pixel_type)
      : bits(static_cast<uint32_t>(pixel_type) >> 3), is_signed(pixel_type & 1) {}
  Samples(uint32_t bits, bool is_signed) : bits(bits), is_signed(is_signed) {}
  bool can_be_coded() const { return bits == 8 || bits == 16; }
};

void put_message(const char* text, void*) {
  std::fputs(text, stderr);
}

void report_problems(opj_codec_t* codec) {
  opj_set_error_handler(codec, put_message, nullptr);
  opj_set_warning_handler(codec, put_message, nullptr);
}

// --- Buffers as the library's streams ------------------------------------------------------------

struct Buffer {
  uint8_t* data;
  size_t room;
  size_t position = 0;
  size_t end = 0;  // of what was written
};

constexpr OPJ_SIZE_T kNothing = static_cast<OPJ_SIZE_T>(-1);  // the end, or a failure

OPJ_SIZE_T read(void* to, OPJ_SIZE_T size, void* user) {
  auto* from = static_cast<Buffer*>(user);
  size = std::min(size, from->room - from->position);
  if (size == 0) return kNothing;
  std::memcpy(to, from->data + from->position, size);
  from->position += size;
  return size;
}

// All or nothing: an image is never cut.
OPJ_SIZE_T write(void* from, OPJ_SIZE_T size, void* user) {
  auto* to = static_cast<Buffer*>(user);
  if (size > to->room - to->position) return kNothing;
  std::memcpy(to->data + to->position, from, size);
  to->position += size;
  to->end = std::max(to->end, to->position);
  return size;
}

OPJ_BOOL seek(OPJ_OFF_T position, void* user) {
  auto* buffer = static_cast<Buffer*>(user);
  if (position < 0 || static_cast<size_t>(position) > buffer->room) return OPJ_FALSE;
  buffer->position = static_cast<size_t>(position);
  return OPJ_TRUE;
}

OPJ_OFF_T skip(OPJ_OFF_T count, void* user) {
  const auto position = static_cast<OPJ_OFF_T>(static_cast<Buffer*>(user)->position);
  return count >= 0 && seek(position + count, user) ? count : -1;
}

Stream open(Buffer* buffer, OPJ_BOOL is_input) {
  constexpr size_t kChunk = 1 << 16;
  Stream stream(opj_stream_create(kChunk, is_input), opj_stream_destroy);
  if (!stream) return stream;
  opj_stream_set_user_data(stream.get(), buffer, nullptr);
  opj_stream_set_user_data_length(stream.get(), buffer->room);
  opj_stream_set_read_function(stream.get(), read);
  opj_stream_set_write_function(stream.get(), write);
  opj_stream_set_seek_function(stream.get(), seek);
  opj_stream_set_skip_function(stream.get(), skip);
  return stream;
}

// --- Samples -------------------------------------------------------------------------------------

// Calls `f` with a value of the samples' C++ type.
template <typename F>
void with_type(Samples samples, F f) {
  if (samples.bits == 8) return samples.is_signed ? f(int8_t{}) : f(uint8_t{});
  return samples.is_signed ? f(int16_t{}) : f(uint16_t{});
}

// The library has a plane of 32-bit integers for each component.
void fill(opj_image_t& image, Samples samples, const void* in) {
  with_type(samples, [&](auto sample) {
    const size_t step = image.numcomps * sizeof sample;
    for (uint32_t c = 0; c < image.numcomps; ++c) {
      const auto* from = static_cast<const uint8_t*>(in) + c * sizeof sample;
      const opj_image_comp_t& plane = image.comps[c];
      for (size_t i = 0, count = size_t{plane.w} * plane.h; i < count; ++i, from += step) {
        std::memcpy(&sample, from, sizeof sample);
        plane.data[i] = sample;
      }
    }
  });
}

void take(const opj_image_t& image, Samples samples, void* out) {
  with_type(samples, [&](auto sample) {
    const size_t step = image.numcomps * sizeof sample;
    for (uint32_t c = 0; c < image.numcomps; ++c) {
      auto* to = static_cast<uint8_t*>(out) + c * sizeof sample;
      const opj_image_comp_t& plane = image.comps[c];
      for (size_t i = 0, count = size_t{plane.w} * plane.h; i < count; ++i, to += step) {
        sample = static_cast<decltype(sample)>(plane.data[i]);
        std::memcpy(to, &sample, sizeof sample);
      }
    }
  });
}

// --- Encoding ------------------------------------------------------------------------------------

// Quality as the ratio of signal to noise in decibels. A quality stands for how much error a byte
// must take away to be worth writing: 2 to the power of `slope`, in squares of steps of 1/256 of
// the range. What stays then has about 1/11 of that (4 ln 2 x 4: each bit of a pixel takes away
// three quarters of its error).
double signal_to_noise(int32_t quality, uint32_t bits) {
  const double loss = 1.0 - quality / 255.0;
  const double base = bits == 8 ? loss * 20.0 - 65.0 : loss * 35.0 - 80.0;
  const double slope = (base + 253.31) * 519.0 * 0.5 / 256.0 - 192.0;
  const double error = std::exp2(slope) / (8.0 * 2.0 * std::log(2.0));
  return 10.0 * std::log10(255.0 * 255.0 / error);
}

void set_rate(opj_cparameters_t& parameters, int32_t quality, uint32_t bits, int32_t components) {
  parameters.tcp_numlayers = 1;
  parameters.irreversible = quality != 0;
  if (quality > 0) {
    parameters.cp_fixed_quality = 1;
    parameters.tcp_distoratio[0] = static_cast<float>(signal_to_noise(quality, bits));
  } else {
    parameters.cp_disto_alloc = 1;
    const double raw = 1000.0 * bits * components;  // thousandths of a bit per pixel
    parameters.tcp_rates[0] = quality == 0 ? 0.0f : static_cast<float>(raw / -quality);
  }
}

Image make_image(Samples samples, int32_t components, int32_t width, int32_t height) {
  opj_image_cmptparm_t plane{};
  plane.dx = plane.dy = 1;
  plane.w = static_cast<uint32_t>(width);
  plane.h = static_cast<uint32_t>(height);
  plane.prec = samples.bits;
  plane.sgnd = samples.is_signed;
  opj_image_cmptparm_t planes[] = {plane, plane, plane};
  Image image(opj_image_create(static_cast<uint32_t>(components), planes,
                               components == 3 ? OPJ_CLRSPC_SRGB : OPJ_CLRSPC_GRAY),
              opj_image_destroy);
  if (!image) return image;
  image->x1 = plane.w;
  image->y1 = plane.h;
  return image;
}

bool encode(Buffer* out, const void* in, Samples samples, int32_t components, int32_t width,
            int32_t height, int32_t quality) {
  const Image image = make_image(samples, components, width, height);
  const Codec codec(opj_create_compress(components == 3 ? OPJ_CODEC_JP2 : OPJ_CODEC_J2K),
                    opj_destroy_codec);
  const Stream stream = open(out, OPJ_STREAM_WRITE);
  if (!image || !codec || !stream) return false;
  fill(*image, samples, in);
  report_problems(codec.get());
  opj_cparameters_t parameters;
  opj_set_default_encoder_parameters(&parameters);
  parameters.tcp_mct = components == 3;
  char no_comment[] = "";  // the library would write its version into every tile
  parameters.cp_comment = no_comment;
  // Each resolution halves the image, and the smallest needs a pixel.
  const auto halvings = std::bit_width(static_cast<unsigned>(std::min(width, height)));
  parameters.numresolution = std::min<int>(parameters.numresolution, halvings);
  set_rate(parameters, quality, samples.bits, components);
  return opj_setup_encoder(codec.get(), &parameters, image.get()) &&
         opj_start_compress(codec.get(), image.get(), stream.get()) &&
         opj_encode(codec.get(), stream.get()) && opj_end_compress(codec.get(), stream.get());
}

// --- Decoding ------------------------------------------------------------------------------------

uint32_t big_endian(const uint8_t* from, int bytes) {
  uint32_t value = 0;
  for (int i = 0; i < bytes; ++i) value = value << 8 | from[i];
  return value;
}

// A JP2 file is a row of boxes: length, type, contents. The codestream is the contents of one of
// them; what the others say about colours does not matter here. Empty when there is none.
std::span<uint8_t> find_codestream(std::span<uint8_t> file) {
  if (file.size() < 4 || big_endian(file.data(), 4) == 0xff4fff51) return file;
  while (file.size() >= 8) {
    uint64_t size = big_endian(file.data(), 4);
    size_t header = 8;
    if (size == 1 && file.size() >= 16) {  // the length comes in 64 bits behind the type
      size = uint64_t{big_endian(file.data() + 8, 4)} << 32 | big_endian(file.data() + 12, 4);
      header = 16;
    }
    if (size == 0) size = file.size();  // to the end
    if (size < header || size > file.size()) break;
    if (std::memcmp(file.data() + 4, "jp2c", 4) == 0) return file.subspan(header, size - header);
    file = file.subspan(size);
  }
  return {};
}

// What an image is, read before the library sets up anything for it: a few damaged bytes can ask
// for gigabytes.
//
//   offset 8   width, height, left, top of the image, width, height, left, top of its first tile:
//              32 bits each; the image reaches to its width and height, counted from 0
//   offset 40  components, 16 bits; for each: bits - 1, + 128 when signed; steps across and down
struct Header {
  uint64_t size = 0;  // bytes of the samples
  Samples samples{0, false};

  // Whether it is one tile with 1 or 3 equal components.
  bool read(std::span<const uint8_t> stream) {
    if (stream.size() < 51 || big_endian(stream.data(), 4) != 0xff4fff51) return false;
    const auto at = [&](int i) { return uint64_t{big_endian(stream.data() + 8 + 4 * i, 4)}; };
    const uint32_t components = big_endian(stream.data() + 40, 2);
    const uint8_t* component = stream.data() + 42;
    if (components != 1 && components != 3) return false;
    for (uint32_t c = 0; c < components; ++c)
      if (component[3 * c] != component[0] || component[3 * c + 1] != 1 ||
          component[3 * c + 2] != 1)
        return false;
    if (at(0) <= at(2) || at(1) <= at(3)) return false;
    if (at(6) + at(4) < at(0) || at(7) + at(5) < at(1)) return false;
    samples = Samples((component[0] & 127u) + 1, component[0] & 128);
    const uint64_t width = at(0) - at(2), height = at(1) - at(3);
    if (!samples.can_be_coded() || width > INT32_MAX || height > INT32_MAX) return false;
    const uint64_t pixels = width * height;
    if (pixels > INT32_MAX) return false;
    size = pixels * components * (samples.bits / 8);
    return true;
  }
};

bool decode(void* out, uint32_t* out_size, std::span<uint8_t> in) {
  in = find_codestream(in);
  Header header;
  if (!header.read(in) || header.size > *out_size) return false;
  Buffer from{in.data(), in.size()};
  const Codec codec(opj_create_decompress(OPJ_CODEC_J2K), opj_destroy_codec);
  const Stream stream = open(&from, OPJ_STREAM_READ);
  if (!codec || !stream) return false;
  report_problems(codec.get());
  opj_dparameters_t parameters;
  opj_set_default_decoder_parameters(&parameters);
  opj_image_t* made = nullptr;
  const bool is_read = opj_setup_decoder(codec.get(), &parameters) &&
                       opj_read_header(stream.get(), codec.get(), &made);
  const Image image(made, opj_image_destroy);
  if (!is_read || !image || !opj_decode(codec.get(), stream.get(), image.get()) ||
      !opj_end_decompress(codec.get(), stream.get()))
    return false;
  uint64_t size = 0;
  for (uint32_t c = 0; c < image->numcomps; ++c) {
    const opj_image_comp_t& plane = image->comps[c];
    if (!plane.data || plane.w != image->comps[0].w || plane.h != image->comps[0].h) return false;
    size += uint64_t{plane.w} * plane.h * (header.samples.bits / 8);
  }
  if (size != header.size) return false;
  take(*image, header.samples, out);
  *out_size = static_cast<uint32_t>(size);
  return true;
}

int32_t begin(JP2C_STATE* jp2, Jp2Mode mode) {
  jp2->mode = mode;
  return 0;
}

int32_t end(JP2C_STATE* jp2, Jp2Mode mode) {
  if (jp2->mode != mode) return JP2C_REFUSED;
  jp2->mode = kJp2Idle;
  return 0;
}

}  // namespace

void JP2C_init(JP2C_STATE* jp2) {
  jp2->mode = kJp2Idle;
}

int32_t JP2C_encode_begin(JP2C_STATE* jp2) {
  return begin(jp2, kEncoding);
}

int32_t JP2C_decode_begin(JP2C_STATE* jp2) {
  return begin(jp2, kDecoding);
}

int32_t JP2C_encode(JP2C_STATE* jp2, void* out, uint32_t* out_size, const void* in,
                    int32_t components, int32_t width, int32_t height, int32_t pixel_type,
                    int32_t quality) {
  if (jp2->mode != kEncoding || quality < -16000 || quality > 255) return JP2C_REFUSED;
  const Samples samples(pixel_type);
  if (!samples.can_be_coded() || width < 1 || height < 1) return JP2C_FAILED;
  Buffer to{static_cast<uint8_t*>(out), *out_size};
  if (!encode(&to, in, samples, components, width, height, quality)) return JP2C_FAILED;
  *out_size = static_cast<uint32_t>(to.end);
  return 0;
}

int32_t JP2C_decode(JP2C_STATE* jp2, void* out, uint32_t* out_size, const void* in,
                    uint32_t in_size) {
  if (jp2->mode != kDecoding) return JP2C_REFUSED;
  // The library's streams carry no const; nothing writes to this one.
  auto* from = static_cast<uint8_t*>(const_cast<void*>(in));
  return decode(out, out_size, {from, in_size}) ? 0 : JP2C_FAILED;
}

int32_t JP2C_encode_end(JP2C_STATE* jp2) {
  return end(jp2, kEncoding);
}

int32_t JP2C_decode_end(JP2C_STATE* jp2) {
  return end(jp2, kDecoding);
}

void JP2C_close(JP2C_STATE* jp2) {
  jp2->mode = kJp2Idle;
}
