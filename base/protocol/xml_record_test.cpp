/*
 * Sends XML documents, columns and schemas from the client end of a channel pair to the server end
 * and compares what arrives with what was written. The round trips run over both kinds of channel;
 * the tests that look at single posts use the one in process, where the exact bytes are known.
 * What a reader allocates stays with its record, so the tests for documents and schemas free it by
 * hand.
 */
#include "base/protocol/xml_record.h"

#include <gmock/gmock.h>

#include "tests/support/channel_pair.h"

namespace kob {
namespace {

using testing::ElementsAre;
using testing::SizeIs;

constexpr int32_t kKinds[] = {CH_KIND_IN_PROCESS, CH_KIND_XDR};

// The record only points into the string, which must outlive it and must not be resized meanwhile.
GX_XMLDOC document(std::string& text) {
  return {"XdN", 0, static_cast<int32_t>(text.size()), 0, text.data()};
}

TEST(XmldocRecord, CrossesInSegments) {
  for (int32_t kind : kKinds) {
    // The sizes lie around the segment length of 60,000: nothing, one byte, one byte less than a
    // segment, exactly one, and two with a rest of 10,000.
    for (size_t size : {0, 1, 59'999, 60'000, 130'000}) {
      std::string text(size, 'x');
      // Every seventh byte gets the low byte of its index, so nulls turn up in the text, at 0 and
      // at 1792 for example. A reader that stopped at a null would fail.
      for (size_t i = 0; i < size; i += 7) text[i] = static_cast<char>(i);
      const GX_XMLDOC written = document(text);
      ChannelPair pair(kind);
      GX_XMLDOC read{};
      int32_t after = 0;
      ASSERT_EQ(pair.exchange(
                    [&] {
                      CH_write_xmldoc(pair.client, &written, 0);
                      // The number behind the document shows whether the reader took exactly the
                      // bytes of the document: one too many or too few and 17 would not arrive.
                      return CH_write_long(pair.client, 17);
                    },
                    [&] {
                      EXPECT_EQ(CH_read_xmldoc(pair.server, &read), GXE_SUCCESS);
                      return CH_read_long(pair.server, &after);
                    }),
                GXE_SUCCESS);
      EXPECT_EQ(std::string(read.text, read.length), text);
      EXPECT_EQ(after, 17);
      free(read.text);
    }
  }
  // A full segment is never the last.
  std::string text(60'000, 'x');
  const GX_XMLDOC written = document(text);
  ChannelPair pair(CH_KIND_IN_PROCESS);
  // The first post announces 60,000 bytes and 0 for "more follows", the second holds them, and the
  // third announces an empty segment with 1 for "last".
  EXPECT_THAT(
      pair.posts([&] { return CH_write_xmldoc(pair.client, &written, 0); }),
      ElementsAre(Bytes().add(60'000).add(0).str(), SizeIs(60'000), Bytes().add(0).add(1).str()));
}

TEST(XmldocRecord, SendsATrailerOnlyWithinItsMemory) {
  std::string text = "abcd\0\2gh12345678";
  // The explicit count takes the bytes behind the embedded null as well. The sixth byte is 2,
  // which announces a trailer.
  text = std::string("abcd\0\2gh12345678", 16);
  for (int32_t capacity : {16, 15}) {
    GX_XMLDOC written = document(text);
    // The text ends before the trailer. A capacity of 16 has room for 8 + 8 bytes, one of 15 lacks
    // a single byte, and then only the text is sent.
    written.length = 8;
    written.capacity = capacity;
    ChannelPair pair(CH_KIND_IN_PROCESS);
    const auto posts = pair.posts([&] { return CH_write_xmldoc(pair.client, &written, 1); });
    EXPECT_THAT(posts, ElementsAre(SizeIs(8), SizeIs(capacity == 16 ? 16 : 8)));
  }
}

TEST(XmldocRecord, RefusesASegmentThatIsTooLong) {
  for (int32_t kind : kKinds) {
    // One byte over the limit, and negative lengths, which a check against the upper limit alone
    // would let pass.
    for (int32_t length : {60'001, -1, INT32_MIN}) {
      ChannelPair pair(kind);
      GX_XMLDOC read{};
      // A negative length would turn into a huge size for the string.
      const std::string bytes(std::max(length, 0), 'x');
      EXPECT_EQ(
          pair.exchange([&] { return CH_write_blob_seg(pair.client, bytes.data(), length, 1); },
                        [&] { return CH_read_xmldoc(pair.server, &read); }),
          GXE_NETWORK_IO);
      free(read.text);
    }
  }
}

TEST(XmlColumnRecord, CrossesWithItsIndex) {
  GX_XMLTAGINFO tags[2] = {};
  put(tags[1].name, u"//road/@name");
  // Only the second tag is filled, so a reader that mixes up the order of the tags is noticed.
  tags[1].data_type = 3, tags[1].is_excluded = 1;
  GX_XMLINDEXINFO index{};
  put(index.name, u"xidx");
  index.num_tags = 2, index.tags = tags;
  GX_XMLCOLUMNINFO written{};
  written.id = 1, written.minimum_id = 2, written.flags = 3;
  put(written.column_name, u"doc");
  put(written.xml_schema, u"schema");
  // The first pair of releases gets everything. One less in both numbers loses the schema, and the
  // third pair loses the flags too; name and index cross in each case.
  const struct {
    Releases releases;
    int32_t flags;
    std::u16string schema;
  } cases[] = {{{94001, 89300}, 3, u"schema"}, {{94000, 89299}, 3, u""}, {{91002, 89002}, 0, u""}};
  for (int32_t kind : kKinds) {
    for (const auto& c : cases) {
      ChannelPair pair(kind, c.releases);
      // Both crossings read into this same record, so the second one meets the index that the
      // first one left there.
      GX_XMLCOLUMNINFO read{};
      const auto cross = [&] {
        return pair.exchange([&] { return CH_write_xml_column(pair.client, &written); },
                             [&] { return CH_read_xml_column(pair.server, &read); });
      };
      written.index = &index;
      ASSERT_EQ(cross(), GXE_SUCCESS);
      EXPECT_EQ(view(read.column_name), u"doc");
      EXPECT_EQ(read.flags, c.flags);
      EXPECT_EQ(view(read.xml_schema), c.schema);
      ASSERT_NE(read.index, nullptr);
      EXPECT_EQ(view(read.index->name), u"xidx");
      EXPECT_EQ(view(read.index->tags[1].name), u"//road/@name");
      EXPECT_EQ(read.index->tags[1].is_excluded, 1);
      // One without an index takes away that of the reader.
      written.index = nullptr;
      ASSERT_EQ(cross(), GXE_SUCCESS);
      EXPECT_EQ(read.index, nullptr);
    }
  }
}

TEST(XmlSchemaRecord, CrossesWithItsDocuments) {
  std::string text = "<a/>", properties = "<p/>";
  GX_XMLDOC text_doc = document(text), property_doc = document(properties);
  GX_XMLSCHEMADOC documents[3] = {};
  // The writer's three entries share one document. The reader makes one for each, which is why the
  // loop below can free them one by one.
  for (auto& d : documents) d.text = &text_doc;
  documents[1].properties = &property_doc;
  put(documents[2].location, u"file.xsd");
  GX_XMLSCHEMACOL collection{"XsC", 3, documents};
  GX_XMLSCHEMAINFO written{};
  put(written.name, u"roads");
  written.documents = &collection;
  written.is_registered = 1;
  for (int32_t kind : kKinds) {
    ChannelPair pair(kind);
    GX_XMLSCHEMAINFO read{};
    ASSERT_EQ(pair.exchange([&] { return CH_write_xml_schema(pair.client, &written); },
                            [&] { return CH_read_xml_schema(pair.server, &read); }),
              GXE_SUCCESS);
    EXPECT_EQ(view(read.name), u"roads");
    EXPECT_EQ(read.is_registered, 1);
    EXPECT_EQ(read.properties, nullptr);
    ASSERT_EQ(read.documents->num_documents, 3);
    for (int i = 0; i < 3; ++i) {
      GX_XMLSCHEMADOC& d = read.documents->documents[i];
      EXPECT_EQ(std::string(d.text->text, d.text->length), "<a/>");
      // Properties that were null arrive as a document of length 0, unlike those of the schema
      // itself, which stay null.
      EXPECT_EQ(d.properties->length, i == 1 ? 4 : 0);
      for (GX_XMLDOC* document : {d.text, d.properties}) {
        free(document->text);
        free(document);
      }
    }
    EXPECT_EQ(view(read.documents->documents[2].location), u"file.xsd");
    // The array goes before the collection that points to it, and after the documents that its
    // entries point to.
    free(read.documents->documents);
    free(read.documents);
  }
}

}  // namespace
}  // namespace kob
