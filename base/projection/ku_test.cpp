/*
 * Tests the projection library through its C interface, checking it against fixed figures, by
 * round trips, and by comparing systems that were made in different ways. Systems come from a code
 * or from a text and are held in an owner that gives them back; points are moved in place in small
 * arrays. The later tests take away what the library leans on: file descriptors, the thread that
 * made an object, or a process that has not begun to end. What would harm the test process itself
 * runs in a child, and descriptors are taken only while a guard lives.
 */
#include "base/projection/ku.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <memory>
#include <string>
#include <thread>
#include <vector>

namespace {

using Coordsys = std::unique_ptr<KU_COORDSYS, void (*)(KU_COORDSYS*)>;

// Holds null when the factory has no such system, so callers can test the result. In a call such
// as `system(4326).get()` the object lives to the end of the full expression: good for an
// argument, too short for a pointer that is kept. The name hides the C function, which is why that
// one is called as `std::system`.
Coordsys system(int32_t code) {
  return {ku_factory_coordsys(code), ku_coordsys_del};
}

TEST(Projection, SystemsAreFoundByCodeAndReadBackFromTheirText) {
  // Some have no well-known text that is short enough and says all; 20003 and 102060 mean something
  // else to another authority, or are known to the second alone.
  std::vector<int32_t> codes{4326,  3857, 25832, 2263,   4807,   27700, 102100, 54009,  2454, 3407,
                             32600, 3139, 9895,  102060, 102166, 37245, 104009, 104102, 20003};
  // Adds the codes at 0, 60, 120 and so on of each sorted list to the chosen ones, so a kind with
  // 6,000 codes gives 100 more. Trying all would take too long.
  for (const int32_t kind : {KU_CODES_GEOGRAPHIC, KU_CODES_PROJECTED}) {
    int32_t count = 0;
    int32_t* all = ku_factory_object_codelist(kind, &count);
    for (int32_t i = 0; i < count; i += 60) codes.push_back(all[i]);
    ku_factory_codelist_del(all);
  }
  // Each system goes to text, back to a system and to text again. The second text must equal the
  // first byte for byte, so writing what was read changes nothing.
  for (int32_t code : codes) {
    const Coordsys made = system(code);
    ASSERT_TRUE(made) << code;
    char text[1024];
    ASSERT_GT(ku_coordsys_to_string(made.get(), text, sizeof text), 0) << code;
    const Coordsys read(ku_coordsys_from_string(text), ku_coordsys_del);
    ASSERT_TRUE(read) << code;
    EXPECT_TRUE(ku_coordsys_eq(made.get(), read.get())) << code;
    char again[1024];
    ku_coordsys_to_string(read.get(), again, sizeof again);
    EXPECT_STREQ(text, again) << code;
    // The least code of an equal system may be another than the one begun with, so the systems are
    // compared and not the codes.
    const int32_t found = ku_factory_find(read.get());
    EXPECT_TRUE(found && ku_coordsys_eq(made.get(), system(found).get())) << code << ' ' << found;
  }
  // Those who read a store may know no JSON, in which files have it.
  const Coordsys json(
      ku_coordsys_from_string(
          R"({"type":"GeographicCRS","name":"Own","datum":{"type":"GeodeticReferenceFrame",)"
          R"("name":"Own","ellipsoid":{"name":"GRS 1980","semi_major_axis":6378137,)"
          R"("inverse_flattening":298.257222101}},"coordinate_system":{"subtype":"ellipsoidal",)"
          R"("axis":[{"name":"Longitude","abbreviation":"lon","direction":"east","unit":"degree"},)"
          R"({"name":"Latitude","abbreviation":"lat","direction":"north","unit":"degree"}]}})"),
      ku_coordsys_del);
  ASSERT_TRUE(json);
  // The object is valid but has no counterpart under a code, and the answer is 0 rather than
  // something merely like it.
  EXPECT_EQ(ku_factory_find(json.get()), 0);
  char text[1024] = "";
  ku_coordsys_to_string(json.get(), text, sizeof text);
  // The first 12 characters are `GEOGCS["Own"`: the system came in as JSON and leaves as
  // well-known text.
  EXPECT_EQ(std::string_view(text).substr(0, 12), "GEOGCS[\"Own\"");
  EXPECT_FALSE(system(1));
  EXPECT_FALSE(system(-1));
  // 3857 exists, but it is projected, and this factory makes geographic systems only.
  EXPECT_EQ(ku_factory_geogcs(3857), nullptr);
  EXPECT_EQ(ku_coordsys_from_string("PROJCS[broken"), nullptr);
  // WGS 84 and ETRS89 have nearly the same spheroid and differ by their datum, which is enough to
  // make them unequal.
  EXPECT_FALSE(ku_coordsys_eq(system(4326).get(), system(4258).get()));
}

TEST(Projection, APlaneHasPlacesAroundTheAreaThatItIsMadeFor) {
  const struct {
    int32_t code;
    GX_ENVELOPE area;
  } cases[] = {{2056, {2.4e6, 1e6, 2.9e6, 1.4e6}},
               {27700, {-1e5, -1e5, 7e5, 1.3e6}},
               {32632, {-1e6, -3e6, 2e6, 8.5e6}},
               {3857, {-2e7, -1.9e7, 2e7, 1.9e7}}};
  // The area is a lower bound: the answer may be larger but must hold the whole box. The figures
  // are in the unit of each system.
  for (const auto& [code, area] : cases) {
    GX_ENVELOPE places{};
    ASSERT_TRUE(ku_projcs_places(system(code).get(), &places, nullptr)) << code;
    EXPECT_TRUE(places.minx <= area.minx && places.miny <= area.miny && places.maxx >= area.maxx &&
                places.maxy >= area.maxy)
        << code << ": " << places.minx << " " << places.miny << " " << places.maxx << " "
        << places.maxy;
  }
  GX_ENVELOPE places{};
  EXPECT_FALSE(ku_projcs_places(system(3413).get(), &places, nullptr));  // around the north pole
  // A geographic system has no projected plane, so it has no such part, though it does have a
  // chart.
  EXPECT_FALSE(ku_projcs_places(system(4326).get(), &places, nullptr));
  EXPECT_FALSE(ku_projcs_places(nullptr, &places, nullptr));

  // A text that names no authority has no area, but an origin.
  std::string text(1024, 0);
  ku_coordsys_to_string(system(32632).get(), text.data(), 1024);
  // Cuts each authority from its comma to the first closing bracket after it, so
  // `,AUTHORITY["EPSG","32632"]` goes as a whole and the brackets around it stay balanced. Each
  // pass shortens the text, which ends the loop. The string keeps the zeros behind the text, so it
  // must be read through `c_str()`.
  for (size_t at; (at = text.find(",AUTHORITY[")) != text.npos;)
    text.erase(at, text.find(']', at) + 1 - at);
  const Coordsys plain(ku_coordsys_from_string(text.c_str()), ku_coordsys_del);
  ASSERT_TRUE(ku_projcs_places(plain.get(), &places, nullptr)) << text;
  EXPECT_GT(places.maxy, 7e6);
}

// Wherever a chart may lead, it leads to no place twice: around poles, across the 180th meridian.
TEST(Projection, AChartHoldsTheAreaThatItsSystemIsMadeFor) {
  const struct {
    int32_t code;
    GX_ENVELOPE area;
  } cases[] = {{3031, {-4e6, -4e6, 4e6, 4e6}},       {3413, {-4e6, -4e6, 4e6, 4e6}},
               {3460, {1.8e6, 3.6e6, 2.3e6, 4.8e6}}, {32660, {-1e6, -3e6, 2e6, 9e6}},
               {3857, {-2e7, -2e7, 2e7, 2e7}},       {4326, {-180, -90, 180, 90}}};
  // As with the places, the chart may be larger than the area. Here polar systems must succeed,
  // and so must 4326, whose chart holds the whole range of degrees.
  for (const auto& [code, area] : cases) {
    GX_ENVELOPE chart{};
    ASSERT_TRUE(ku_coordsys_chart(system(code).get(), &chart)) << code;
    EXPECT_TRUE(chart.minx <= area.minx && chart.miny <= area.miny && chart.maxx >= area.maxx &&
                chart.maxy >= area.maxy)
        << code << ": " << chart.minx << " " << chart.miny << " " << chart.maxx << " "
        << chart.maxy;
  }
  GX_ENVELOPE chart{};
  EXPECT_FALSE(ku_coordsys_chart(nullptr, &chart));
}

// Many programs write that a system lies no way from WGS 84.
TEST(Projection, AWayToWgs84ThatMovesNothingIsNone) {
  const std::string text =
      "GEOGCS[\"ETRS89\",DATUM[\"European_Terrestrial_Reference_System_1989\",SPHEROID[\"GRS "
      "1980\",6378137,298.257222101],TOWGS84[0,0,0,0,0,0,SCALE]],PRIMEM[\"Greenwich\",0],UNIT["
      "\"degree\",0.0174532925199433],AUTHORITY[\"EPSG\",\"4258\"]]";
  // The seventh figure of TOWGS84 is a scale in parts per million. With 0 nothing moves; with 1 a
  // place shifts by some 6 metres, the earth's radius being about 6,378,000 metres.
  for (const char* scale : {"0", "1"}) {
    std::string with_scale = text;
    with_scale.replace(with_scale.find("SCALE"), 5, scale);
    const Coordsys read(ku_coordsys_from_string(with_scale.c_str()), ku_coordsys_del);
    ASSERT_TRUE(read);
    const bool is_plain = *scale == '0';
    EXPECT_EQ(ku_coordsys_eq(read.get(), system(4258).get()), is_plain);
    // With a real shift the definition no longer is that of 4258, so the code is not reported
    // although the text still names it.
    EXPECT_EQ(ku_authority_authcode(ku_object_authority(read.get())), is_plain ? 4258 : 0);
  }
}

// Descriptions come with stores and files of strangers.
TEST(Projection, OpensNoFilesThatADescriptionNames) {
  // The process id keeps test runs that go on side by side from using the same path.
  const std::string pipe = "/tmp/kob_grid_" + std::to_string(getpid());
  ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);  // who opens it waits for ever
  const std::string text =
      "GEOGCS[\"Own\",DATUM[\"Own\",SPHEROID[\"GRS 1980\",6378137,298.257222101],EXTENSION[\"PROJ4_"
      "GRIDS\",\"" +
      pipe + "\"]],PRIMEM[\"Greenwich\",0],UNIT[\"degree\",0.0174532925199433]]";
  const Coordsys read(ku_coordsys_from_string(text.c_str()), ku_coordsys_del);
  GX_POINT point{1, 1};
  // The text may be refused or read. If it is read, a move is tried too, since a grid may be
  // opened only when points need it. Opening the pipe would show as a test that hangs, not as a
  // failed expectation.
  if (read) ku_transform(read.get(), system(4326).get(), nullptr, 1, 1, &point, nullptr);
  unlink(pipe.c_str());
}

// A program with other rights than its caller has.
TEST(Projection, TheCallerOfASetgidProgramChoosesNoFiles) {
  const std::string folder = "/tmp/kob_projection_" + std::to_string(getpid()),
                    program = folder + "/program";
  std::filesystem::create_directory(folder);
  // PROJ looks for its database under this name, and the content is none that it can open.
  std::ofstream(folder + "/proj.db") << "no database";
  std::filesystem::copy_file("/proc/self/exe", program);
  // Starts the copy with both variables leading to the planted folder and lets it run one other
  // test, which needs the database. As the filter leaves this test out, the copy does not start
  // itself again.
  const auto runs = [&] {
    const std::string name = "Projection.UnitsAndSpheroidsAreKnown";
    return std::system(("PROJ_DATA=" + folder + " XDG_DATA_HOME=" + folder + " " + program +
                        " --gtest_filter=" + name + " >/dev/null 2>&1")
                           .c_str()) == 0;
  };
  // An ordinary program must follow the variables and fail. Without this check, success further
  // down would not show that the variables were passed over.
  EXPECT_FALSE(runs());
  constexpr gid_t kOther = 65534;
  // The owner stays and the group changes. The order matters: a change of group can clear the
  // setgid bit, so the mode is set last.
  if (chown(program.c_str(), -1, kOther) || chmod(program.c_str(), 02755)) {
    std::filesystem::remove_all(folder);
    GTEST_SKIP() << "only root can make such a program";
  }
  EXPECT_TRUE(runs());
  std::filesystem::remove_all(folder);
}

TEST(Projection, DescriptionsHaveNoEndlessDepth) {
  std::string text;
  while (text.size() < 65000) text += R"({"type":"GeographicCRS","base_crs":)";
  // One piece has 35 characters, so the loop stops after 1,858 of them at 65,030 characters, each
  // piece one level deeper; the second text has three times as many. A reader that calls itself
  // for each level could run out of stack here instead of returning null.
  for (const std::string& deep : {text, text + text + text}) {
    EXPECT_EQ(ku_coordsys_from_string(deep.c_str()), nullptr);
  }
}

// Their definitions name the northing first; texts of other programs have x before y.
TEST(Projection, SystemsAreEqualWhateverTheOrderOfTheirAxes) {
  // 3034 is the conic system that the text describes under other names. 3035 shares its datum and
  // unit but has another projection, so it must stay unequal.
  const Coordsys lambert = system(3034), other = system(3035);
  const Coordsys text(
      ku_coordsys_from_string(
          "PROJCS[\"ETRS_1989_LCC\",GEOGCS[\"GCS_ETRS_1989\",DATUM[\"D_ETRS_1989\","
          "SPHEROID[\"GRS_1980\",6378137.0,298.257222101]],PRIMEM[\"Greenwich\",0.0],"
          "UNIT[\"Degree\",0.0174532925199433]],PROJECTION[\"Lambert_Conformal_Conic\"],"
          "PARAMETER[\"False_Easting\",4000000.0],PARAMETER[\"False_Northing\",2800000.0],"
          "PARAMETER[\"Central_Meridian\",10.0],PARAMETER[\"Standard_Parallel_1\",35.0],"
          "PARAMETER[\"Standard_Parallel_2\",65.0],PARAMETER[\"Latitude_Of_Origin\",52.0],"
          "UNIT[\"Meter\",1.0]]"),
      ku_coordsys_del);
  ASSERT_TRUE(text);
  EXPECT_TRUE(ku_coordsys_eq(lambert.get(), text.get()));
  EXPECT_FALSE(ku_coordsys_eq(other.get(), text.get()));
}

TEST(Projection, TheTextNeverIsCut) {
  const Coordsys made = system(25832);
  char text[1024], small[64] = "untouched";
  const int32_t length = ku_coordsys_to_string(made.get(), text, sizeof text);
  // Without room for the terminator the short form takes its place.
  EXPECT_LT(ku_coordsys_to_string(made.get(), text, length), length);
  // Here not even the short form fits. The answer is -1 and the buffer keeps what it had, so a
  // caller never sees half a text.
  EXPECT_EQ(ku_coordsys_to_string(made.get(), small, sizeof small), -1);
  EXPECT_STREQ(small, "untouched");
}

// The test of setgid programs runs this one by its name in a filter, so both must be renamed
// together, and this one must go on needing the database.
TEST(Projection, UnitsAndSpheroidsAreKnown) {
  EXPECT_NEAR(ku_unit_factor(ku_geogcs_unit(system(4326).get())), M_PI / 180, 1e-15);
  EXPECT_NEAR(ku_unit_factor(ku_projcs_unit(system(2263).get())), 1200.0 / 3937, 1e-12);
  // Held in a variable because the spheroid pointer belongs to the system and is used in the
  // statements below.
  const Coordsys utm = system(32633);
  const KU_SPHEROID* spheroid = ku_datum_spheroid(ku_geogcs_datum(ku_projcs_geogcs(utm.get())));
  EXPECT_EQ(ku_spheroid_axis(spheroid), 6378137);
  EXPECT_NEAR(ku_spheroid_flattening(spheroid), 1 / 298.257223563, 1e-12);
  EXPECT_EQ(ku_linear_unit_factor("Kilometers"), 1000);
  EXPECT_NEAR(ku_linear_unit_factor("US_survey_feet"), 0.3048006, 1e-7);
  EXPECT_EQ(ku_linear_unit_factor("parsecs"), 0);
  // An areal unit has no length, so the linear question gives 0. The other way round a linear name
  // is squared: a kilometre gives 1000 * 1000.
  EXPECT_EQ(ku_linear_unit_factor("acres"), 0);
  EXPECT_NEAR(ku_areal_unit_factor("acres"), 4046.856, 1e-3);
  EXPECT_EQ(ku_areal_unit_factor("km"), 1e6);
}

TEST(Projection, PointsMoveAsTheProjectionSays) {
  GX_POINT points[] = {{15, 52}, {9, 0}};
  ASSERT_EQ(ku_transform(system(4326).get(), system(32633).get(), nullptr, 1, 2, points, nullptr),
            0);
  EXPECT_NEAR(points[0].x, 500000, 1e-3);  // on the central meridian
  EXPECT_NEAR(points[0].y, 5761038.212, 1e-2);
  // The same array goes back in place, so the results of the first move are the input of the
  // second.
  ASSERT_EQ(ku_transform(system(32633).get(), system(4326).get(), nullptr, 1, 2, points, nullptr),
            0);
  EXPECT_NEAR(points[0].x, 15, 1e-9);
  EXPECT_NEAR(points[0].y, 52, 1e-9);

  // No latitude of 120 degrees exists, so the move must report failure rather than give a figure.
  GX_POINT nowhere{0, 120};
  EXPECT_NE(ku_transform(system(4326).get(), system(3395).get(), nullptr, 1, 1, &nowhere, nullptr),
            0);
}

// Countries on the 180th meridian lie where a map of the world ends, or a hair outside.
TEST(Projection, PlacesOnTheBorderOfAMapAreOnTheEarth) {
  constexpr double kHair = 1e-4;
  for (const int32_t code : {54030, 54009, 8857, 54042})
    for (const double longitude : {-180, 180})
      for (double latitude = -85; latitude < 86; latitude += 5) {
        GX_POINT point{longitude, latitude};
        ASSERT_EQ(
            ku_transform(system(4326).get(), system(code).get(), nullptr, 1, 1, &point, nullptr),
            0);
        // The point now is in metres on the map, so the hair is a tenth of a millimetre, always
        // outwards: to the east at 180 and to the west at -180.
        point.x += longitude > 0 ? kHair : -kHair;
        // The point on the border stands between two ordinary ones, which must come back as 0, 0
        // whatever special handling it gets.
        GX_POINT row[] = {{0, 0}, point, {0, 0}};  // others lie beside it
        ASSERT_EQ(ku_transform(system(code).get(), system(4326).get(), nullptr, 1, 3, row, nullptr),
                  0)
            << code << " " << longitude << " " << latitude;
        EXPECT_NEAR(row[0].x + row[0].y + row[2].x + row[2].y, 0, 1e-9);
        point = row[1];
        // Both signs name the same meridian, so either may come back.
        EXPECT_NEAR(std::abs(point.x), 180, 1e-3) << code << " " << latitude;
        EXPECT_NEAR(point.y, latitude, 1e-3) << code << " " << longitude;
      }
}

// From WGS 84. The figures are those of PROJ's cs2cs, with x put first where an authority has y
// there.
TEST(Projection, PointsMoveAsOtherProgramsMoveThem) {
  const struct {
    int32_t code;
    GX_POINT from, to;
  } cases[] = {
      {25832, {9.5, 52}, {534325.167455312, 5761156.235575155}},
      {27700, {-0.12, 51.5}, {530591.166403492, 179571.065376600}},
      {3857, {151.2, -33.9}, {16831507.007942963, -4015382.360073160}},
      {3035, {2, 48}, {3725016.082083511, 2797464.889933361}},
      {2263, {-74, 40.7}, {984250.000000000, 194305.338941152}},  // feet
      {2193, {174.8, -41.3}, {1750697.521334191, 5426376.623168275}},
      {3031, {45, -75}, {1158794.740772608, 1158794.740772608}},
      {5514, {14.42, 50.08}, {-743011.723488561, -1043823.181388397}},
      {54009, {-60, 30}, {-5500852.232359868, 3643853.564079695}},
      {31468, {11.5, 48.1}, {4462866.684998210, 5329224.607108524}},
      {4230, {9.5, 52}, {9.501169547, 52.000741452}},
      {4807, {2.35, 48.85}, {0.013493791 / 0.9, 48.850069236 / 0.9}},  // grads from Paris
  };
  for (const auto& c : cases) {
    GX_POINT point = c.from;
    ASSERT_EQ(
        ku_transform(system(4326).get(), system(c.code).get(), nullptr, 1, 1, &point, nullptr), 0);
    // Geographic answers are in angles, where 2e-9 degrees is about 0.2 millimetres on the ground;
    // the others are in metres or feet.
    const double tolerance = ku_geogcs_p(system(c.code).get()) ? 2e-9 : 1e-6;
    EXPECT_NEAR(point.x, c.to.x, tolerance) << c.code;
    EXPECT_NEAR(point.y, c.to.y, tolerance) << c.code;
  }
}

TEST(Projection, AGivenTransformationIsUsedBothWays) {
  KU_GEOGTRAN* shift = ku_factory_geogtran(1314);  // OSGB36 to WGS 84 (6)
  ASSERT_TRUE(shift);
  GX_POINT point{-2, 50};
  ASSERT_EQ(ku_transform(system(4277).get(), system(4326).get(), shift, 1, 1, &point, nullptr), 0);
  // The shift must really move the point, by more than some 7 metres at this latitude. Otherwise
  // the way back would succeed with a transformation that does nothing.
  EXPECT_GT(std::abs(point.x + 2), 1e-4);
  ASSERT_EQ(ku_transform(system(4326).get(), system(4277).get(), shift, 0, 1, &point, nullptr), 0);
  EXPECT_NEAR(point.x, -2, 1e-6);
  EXPECT_NEAR(point.y, 50, 1e-6);
  ku_geogtran_del(shift);
}

// While it lives the process can open no file.
class NoDescriptors {
 public:
  NoDescriptors() {
    getrlimit(RLIMIT_NOFILE, &usual_);
    // The lower limit keeps the loop below short. Descriptors that are open already stay usable,
    // so a database opened earlier can still be read.
    const rlimit few{std::min<rlim_t>(usual_.rlim_cur, 256), usual_.rlim_max};
    setrlimit(RLIMIT_NOFILE, &few);
    for (int file; (file = open("/dev/null", O_RDONLY | O_CLOEXEC)) >= 0;) taken_.push_back(file);
  }
  ~NoDescriptors() {
    for (const int file : taken_) close(file);
    setrlimit(RLIMIT_NOFILE, &usual_);
  }
  // A copy would close the same descriptors a second time, by when they might belong to others.
  NoDescriptors(const NoDescriptors&) = delete;

 private:
  rlimit usual_{};
  std::vector<int> taken_;
};

// Without its database and its grids PROJ would take another way, which is up to 165 metres off.
TEST(Projection, WhatLacksFilesFailsAndGoesWellLater) {
  const Coordsys from = system(31467), to = system(4326), utm = system(32633);
  // Sets the point anew each time, since a move overwrites it.
  const auto move = [&](const Coordsys& system, GX_POINT* point) {
    *point = {3'500'000, 5'400'000};
    return ku_transform(system.get(), to.get(), nullptr, 1, 1, point, nullptr);
  };
  GX_POINT right{}, point{};
  // This and each case below gets a thread of its own, so that nothing one thread keeps for itself
  // helps the next.
  std::thread([&] { EXPECT_EQ(move(from, &right), 0); }).join();
  EXPECT_NEAR(right.x, 8.99897, 1e-4);
  // The cases use different codes, so that the second does not ask for a system which the first
  // has made already.
  for (const auto& [has_database, code] : {std::pair{false, 2056}, {true, 2154}})
    std::thread([&] {
      // An unrelated move lets this thread open the database while it still can; what may then be
      // lacking is the grids.
      if (has_database) move(utm, &point);
      {
        const NoDescriptors none;
        const int32_t answer = move(from, &point);  // 0 where no grids are installed
        // Success counts only with the database open and with exactly the right x. A success with
        // another x would mean that PROJ silently took a less exact way.
        EXPECT_TRUE(answer == KU_NOT_NOW || (has_database && !answer && point.x == right.x));
        // The result does not matter here. The attempt is made so that the last check can show
        // that a failure is not remembered.
        system(code);
      }
      EXPECT_EQ(move(from, &point), 0);
      EXPECT_EQ(point.x, right.x);
      EXPECT_EQ(point.y, right.y);
      EXPECT_TRUE(system(code));
    }).join();
}

TEST(Projection, ObjectsServeAnyThread) {
  KU_COORDSYS* from = nullptr;
  // The thread that makes the object has ended before the object is used and given back here.
  std::thread([&] { from = ku_factory_coordsys(4326); }).join();
  GX_POINT point{10, 10};
  EXPECT_EQ(ku_transform(from, system(3857).get(), nullptr, 1, 1, &point, nullptr), 0);
  EXPECT_NEAR(point.x, 1113194.9, 0.1);
  ku_coordsys_del(from);
}

TEST(Projection, WorksInOtherThreadsWhileTheProcessEnds) {
  const auto move_without_end = [] {
    for (int32_t i = 0;; ++i) {
      GX_POINT point{500'000, 5'000'000};
      // 60 and 59 have no common divisor, so a pair of zones comes again only after 3,540 rounds
      // and the threads keep asking for new transformations.
      ku_transform(system(32601 + i % 60).get(), system(32701 + i % 59).get(), nullptr, 1, 1,
                   &point, nullptr);
    }
  };
  // Each round forks a child whose four threads are still at work when `exit` destroys the static
  // objects. A crash changes the status. It is a race, so one quiet round would say little.
  for (int i = 0; i < 5; ++i)
    EXPECT_EXIT(
        {
          for (int thread = 0; thread < 4; ++thread) std::thread(move_without_end).detach();
          std::this_thread::sleep_for(std::chrono::milliseconds(200));
          exit(0);
        },
        testing::ExitedWithCode(0), "");
}

Coordsys mercator(const char* longitude) {
  const std::string text = std::string("+proj=merc +datum=WGS84 +type=crs +lon_0=") + longitude;
  return {ku_coordsys_from_string(text.c_str()), ku_coordsys_del};
}

// Wants three things once the library is being taken down: a text read earlier still gives its
// system, a new one gives null, and a move answers KU_NOT_NOW. The time limit catches waiting. So
// "1.25" must have been read before the exit, and "1.5" nowhere else.
bool fails_at_once() {
  const auto start = std::chrono::steady_clock::now();
  const Coordsys known = mercator("1.25"), other = mercator("1.5");
  GX_POINT point{9, 50};
  return known && !other &&
         ku_transform(system(4326).get(), known.get(), nullptr, 1, 1, &point, nullptr) ==
             KU_NOT_NOW &&
         std::chrono::steady_clock::now() - start < std::chrono::seconds(1);
}

// Made before PROJ's tables, and so destroyed after them.
struct StaticObject {
  bool needs_projection = false;
  // Does nothing in an ordinary run. Otherwise it asks on the ending thread and then on a new one,
  // which has nothing of its own from before. `_exit` sets the final status, as a second `exit` is
  // not allowed while the first is running.
  ~StaticObject() {
    if (!needs_projection) return;
    bool fails = fails_at_once();
    std::thread([&] { fails = fails && fails_at_once(); }).join();
    _exit(fails ? 0 : 1);
  }
} static_object;

TEST(Projection, FailsAtOnceInDestructorsOfStaticObjects) {
  EXPECT_EXIT(
      {
        static_object.needs_projection = mercator("1.25") && system(4326);
        exit(2);
      },
      testing::ExitedWithCode(0), "");
}

TEST(Projection, MeasuresOnTheEarth) {
  double lon = 0, lat = 0;
  // Squared eccentricity from the flattening f as f * (2 - f), about 0.00669 here.
  const double e2 = (2 - 1 / 298.257223563) / 298.257223563;
  // One millimetre due east on the equator: 0.001 / 6378137 radians are 8.983e-9 degrees. So short
  // a way must not be lost in rounding.
  ku_geodesic_coordinate(6378137, e2, 0, 0, 0.001, M_PI / 2, &lon, &lat);
  EXPECT_NEAR(lon * 180 / M_PI, 8.983e-9, 1e-12);
  double distance = 0;
  // This function takes latitude before longitude, unlike the one above. One degree along the
  // equator is 6378137 * pi / 180 metres.
  ku_geodesic_distance(6378137, e2, 0, 0, 0, M_PI / 180, &distance, nullptr, nullptr);
  EXPECT_NEAR(distance, 111319.49, 0.01);
  // A cell of one degree, and all of the earth.
  const GX_POINT cell[] = {{0, 0}, {0, 1}, {1, 1}, {1, 0}, {0, 0}},
                 all[] = {{-180, -90}, {180, -90}, {180, 90}, {-180, 90}, {-180, -90}};
  // The cell runs clockwise and the ring around the earth the other way; both areas are positive.
  EXPECT_NEAR(ku_area_on_spheroid(6378137, e2, M_PI / 180, 5, cell), 12308463893.975, 0.01);
  EXPECT_NEAR(ku_area_on_spheroid(6378137, e2, M_PI / 180, 5, all), 510065621724088, 1);
}

}  // namespace
