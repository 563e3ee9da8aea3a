#include "client/connection/server_texts.h"

#include <gtest/gtest.h>

namespace kob {
namespace {

TEST(ServerTexts, EachDbmsHasItsOwnForm) {
  const struct {
    const WChar *instance, *database, *password, *owner;
  } cases[] = {
      {u"kob:oracle11g:myhost:1521/orcl", u"orcl", u"P@orcl,//myhost:1521/orcl", u""},
      {u"kob:oracle11g:myhost/orcl:own", u"myhost/orcl", u"P@myhost/orcl", u"own"},
      {u"kob:oracle$alias$own", u"alias", u"P@alias", u"own"},
      {u"kob:oracle$//h:1521/s", u"//h:1521/s", u"P@//h:1521/s", u""},
      {u"kob:oracle", u"Db", u"P", u""},
      {u"kob:postgresql:h,5433", u"h,5433^Db", u"P", u""},
      {u"kob:postgresql:,5433", u",5433^Db", u"P", u""},
      {u"kob:postgresql:h/:own", u"h^own", u"P", u"own"},
      {u"kob:postgresql:[::1]", u"[::1]^Db", u"P", u""},
      {u"kob:postgresql:[::1],5433:Town", u"[::1],5433^Town", u"P", u"Town"},
      {u"kob:postgresql:[::1]:Town", u"[::1]^Town", u"P", u"Town"},
      {u"kob:oracle11g:[::1]:1521/orcl", u"orcl", u"P@orcl,//[::1]:1521/orcl", u""},
      {u"kob:sqlserver:h\\i,1433^ ^ENCRYPT=yes", u"h\\i,1433^Db^ ^MIRROR=m^ ^ENCRYPT=yes", u"P",
       u""},
      {u"kob:sqlserver:h;USER=u;ENCRYPT=no", u"h^ ^ENCRYPT=no^Db^ ^MIRROR=m", u"P", u""},
      {u"kob:sqlserver", u"Db^ ^MIRROR=m", u"P", u""},
      {u"kob:snowflake$Server=s;Warehouse=w", u"Server=s;Warehouse=w;Database=Db;", u"P", u""},
      {u"kob:snowflake$Server=s;database=x", u"Server=s;database=x", u"P", u""},
      {u"kob:db2:50000", u"Db", u"P", u""},
      {u"kob:hana:h:30015", u"h:30015", u"P", u""},
  };
  ConnectionTexts texts;
  texts.server = u"h^ ^MIRROR=m";
  texts.database = u"Db";
  texts.user = u"anna";
  texts.password = u"P";
  for (const auto& c : cases) {
    ConnectString parts;
    ASSERT_EQ(parse_connect_string(c.instance, &parts), 0);
    const Place place = split_place(parts, texts.database);
    EXPECT_EQ(database_text(parts, place, texts), c.database) << narrow(c.instance).value();
    EXPECT_EQ(password_text(parts, place, texts), c.password) << narrow(c.instance).value();
    EXPECT_EQ(place.owner, c.owner) << narrow(c.instance).value();
    EXPECT_EQ(place.server, view(c.instance).ends_with(u"orcl:own") ? u"local_oracle" : u"");
  }
}

TEST(ServerTexts, OracleTakesItsAdministratorByTheOldName) {
  ConnectString parts;
  parse_connect_string(u"kob:oracle11g:orcl", &parts);
  const Place place = split_place(parts, u"");
  ConnectionTexts texts;
  texts.user = u"SYS";
  EXPECT_EQ(password_text(parts, place, texts), u"@orcl");
  texts.password = u"p";
  EXPECT_EQ(password_text(parts, place, texts), u"p as sysdba@orcl");
  texts.password = u"p as SYSDBA";
  EXPECT_EQ(password_text(parts, place, texts), u"p as SYSDBA@orcl");
  texts.password = u"p@other";
  EXPECT_EQ(password_text(parts, place, texts), u"p@other");
}

}  // namespace
}  // namespace kob
