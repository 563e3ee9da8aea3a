# Puts an image of 16-bit pixels together from the tiles of a store, with nothing but Python's own
# modules, and prints it row by row.
#
# read_tiles.py STORE WIDTH HEIGHT
import sqlite3
import struct
import sys
import zlib

width, height = int(sys.argv[2]), int(sys.argv[3])
image = [[None] * width for _ in range(height)]
tiles = sqlite3.connect(sys.argv[1]).execute(
    "SELECT t.row, t.col, b.tile_width, b.tile_height, t.data FROM kob_raster_tiles t "
    "JOIN kob_raster_bands b USING (band_id) WHERE t.level = 0 AND b.band_number = 1"
)
for row, column, across, down, data in tiles:
    count = across * down
    tile = zlib.decompress(data)
    pixels = struct.unpack(">%dH" % count, tile[: 2 * count])
    valid = tile[2 * count :]  # a bit for each pixel, or nothing when all are valid
    for i, pixel in enumerate(pixels):
        x, y = column * across + i % across, row * down + i // across
        if x < width and y < height and (not valid or valid[i // 8] >> (7 - i % 8) & 1):
            image[y][x] = pixel
for line in image:
    print(*("-" if pixel is None else pixel for pixel in line))
