// What people write to each other, as they see it at their screens.

#include <gmock/gmock.h>

#include <algorithm>
#include <atomic>

#include "contract/message_service.h"
#include "data/storage/dicom_file_system.h"
#include "database/connection/pools.h"
#include "host/server_connection.h"
#include "services/base/rows.h"
#include "services/storage/file_deletion.h"
#include "tests/services/during_change.h"
#include "tests/services/records/storing_test.h"
#include "tests/support/at_once.h"
#include "tests/support/each.h"
#include "tests/support/rows.h"

namespace station {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::SizeIs;
using ::testing::UnorderedElementsAre;

// Folder numbers as the service and the SQL below use them. Drafts are read from folder 0, which
// is written as a plain number.
constexpr int kInbox = 1;
constexpr int kSent = 3;
constexpr int kDeleted = 4;

// A list of one mailbox, as PostMailbox takes it. The tests give a new mailbox -1 or -2 as its
// number. An empty address or user 0 leaves the list in question without entries.
TMailboxInfoList Mailbox(int id, const std::string& name, const std::string& address,
                         int user = 0) {
  TMailboxInfoList list;
  TMailboxInfo& box = list.Add();
  box.MailboxID = id;
  box.MailboxName = name;
  if (!address.empty()) box.AddressList.Add().MessagingAddress = address;
  if (user > 0) box.UserList.Add().UserID = user;
  return list;
}

// Gives every test four people with logins of their own. Letter and Attach only fill a message in
// memory; it reaches the database through Person::Sends, and what others got is read back through
// their own connections, so that each check also passes through the rights of the one who asks.
class ConversationTest : public StoringTest {
 protected:
  struct Person {
    explicit Person(const std::string& user_name, bool writes = true)
        : name(user_name), id(AddUser(user_name)) {
      // The privilege belongs to the role that bears the user's name. It is granted before LogIn,
      // so that the connection begins with it.
      if (writes) {
        Execute("UPDATE ROLELIST SET CANACCESSMESSAGING = 'Y' WHERE ROLENAME = :NAME",
                {{"NAME", name}});
      }
      screen = LogIn(name);
    }

    CoMessageService Messages() const { return CoMessageService(screen); }
    // Sorted by number in descending order, so the newest message is at index 0. Latest and many
    // checks by index rely on this.
    TMessageInfoList Sees(int folder = kInbox) const {
      return Messages().GetMessagesEx(folder, "", 0, TMessageOrderEnum::moMessageID, true);
    }
    // An empty folder yields a default message with MessageID 0, so a comparison fails instead of
    // reading behind the end of a list.
    TMessageInfo Latest(int folder = kInbox) const {
      const TMessageInfoList all = Sees(folder);
      return all.empty() ? TMessageInfo() : all[0];
    }
    // Returns why not.
    std::string Sends(TMessageInfo message) const {
      // What the server stored is dropped and the caller's message stays as it was. Sending the
      // same Letter twice therefore makes two messages, as its MessageID is still -1; to change a
      // stored one, a test has to fetch it with Latest first.
      TMessageInfo stored;
      return Messages().PostMessage(message, stored).ErrorMessage;
    }
    // Returns an empty text both for an empty file and for one that the reader isn't given, so
    // tests that must tell these apart check the name of the attachment as well. The index has to
    // exist in the list.
    std::string Reads(const TMessageInfo& message, std::size_t attachment = 0) const {
      const Binary file = Messages().GetAttachmentFilecontent(
          message.MessageGUID, message.AttachmentList[attachment].AttachmentGUID);
      return {reinterpret_cast<const char*>(file.data()), file.size()};
    }

    std::string name;
    int id;
    ServiceConnection screen;
  };

  // A new message that is to be sent at once: Status 2 asks for sending, and the sender's stored
  // copy then has Status 3. For a draft, tests set Status 1 and folder 0 instead. Copies in an
  // inbox have Status 0.
  static TMessageInfo Letter(const Person& from, const std::vector<std::string>& to,
                             const std::string& subject = "Knee") {
    TMessageInfo message;
    message.MessageID = -1;
    message.Status = 2;
    message.MessageFolderID = kSent;
    message.FromUserAddress = from.name;
    message.Subject = subject;
    message.MessageText = "Would you have a look?";
    for (const std::string& address : to) {
      TMessageToUserInfo& recipient = message.ToUserList.Add();
      // The number is left open, so the server has to find the recipient by the address and its
      // type: 0 for a user, 1 for a mailbox. Names beginning with BOX are therefore reserved for
      // mailboxes in these tests.
      recipient.UserID = -1;
      recipient.MessagingAddress = address;
      recipient.AddressType = address.starts_with("BOX") ? 1 : 0;
    }
    return message;
  }

  static void Attach(TMessageInfo& message, const std::string& name, const std::string& content) {
    TMessageAttachmentInfo& attachment = message.AttachmentList.Add();
    attachment.FileName = name;
    attachment.FileContent = ToBinary(content);
    attachment.FileSize = static_cast<int>(content.size());
  }

  // Counts files at any depth below the volume but no folders, so it doesn't depend on how
  // attachments are spread over folders. A file written outside the volume would be missing from
  // the count.
  std::size_t StoredFiles() const {
    std::size_t count = 0;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder_ / "volume"))
      count += entry.is_regular_file();
    return count;
  }

  // Created anew for each test, in this order, after the base class has been constructed.
  const Person ann{"ANN"}, bob{"BOB"}, cid{"CID"}, eve{"EVE"};
};

TEST_F(ConversationTest, EachReaderHasACopyAndTheFilesOutliveTheSender) {
  Execute("INSERT INTO MAILBOX (MAILBOXID, MAILBOXNAME) VALUES (7, 'BOX')");
  Execute("INSERT INTO MAILBOXUSER (MAILBOXID, USERID) VALUES (7, :ID)", {{"ID", cid.id}});
  // Bob is named twice and Cid gets the letter as the one member of the mailbox, so three copies
  // are expected: Ann's, Bob's and that of BOX.
  TMessageInfo letter = Letter(ann, {"BOB", "BOX", "BOB"});
  Attach(letter, "knee.txt", "left");
  // A name with a path in it must not lead out of the volume; the count of stored files below
  // would then be 1.
  Attach(letter, "../../report.pdf", "right");
  ASSERT_EQ(ann.Sends(letter), "");

  EXPECT_THAT(ann.Sees(kSent), SizeIs(1));
  EXPECT_EQ(ann.Latest(kSent).Status, 3);
  ASSERT_THAT(bob.Sees(), SizeIs(1)) << "named twice";
  ASSERT_THAT(cid.Sees(), SizeIs(1));
  EXPECT_THAT(eve.Sees(), IsEmpty());
  EXPECT_EQ(bob.Messages().GetUnreadMessageCount(), 1);
  // Two attachments in three copies make two files, not six.
  EXPECT_EQ(StoredFiles(), 2u) << "copies share their files";

  const TMessageInfo bobs = bob.Latest(), cids = cid.Latest();
  EXPECT_EQ(bob.Reads(bobs) + bob.Reads(bobs, 1), "leftright");
  // Somebody who knows its numbers gets nothing, and can't harm it.
  TMessageInfo stolen;
  // The number is valid, only the reader is wrong. The message has to stay in its default state,
  // just as if there were none.
  eve.Messages().GetMessageByID(bobs.MessageID, stolen);
  EXPECT_EQ(stolen.MessageID, 0);
  EXPECT_EQ(eve.Reads(bobs), "");
  EXPECT_THAT(eve.Messages().DeleteMessage({bobs.MessageID}).ErrorMessage,
              HasSubstr("no such message"));
  // Bob sends back the copy he received, with himself as the sender. The MessageID still names the
  // received copy, which is what must be refused.
  TMessageInfo twisted = bobs;
  twisted.FromUserAddress = "BOB";
  EXPECT_THAT(bob.Sends(twisted), HasSubstr("can't be changed"));

  const int sent = ann.Latest(kSent).MessageID;
  ann.Messages().DeleteMessage({sent});
  // A number that is gone already counts as deleted, whereas Eve got an error for one that exists
  // and isn't hers. The second number must still be handled after the first.
  EXPECT_EQ(bob.Messages().DeleteMessage({sent, bobs.MessageID}).ErrorMessage, "")
      << "one is gone already";
  EXPECT_THAT(bob.Sees(), IsEmpty());
  // Ann and Bob have deleted their copies, but Cid's still refers to both files, so neither may be
  // queued for deletion yet.
  EXPECT_EQ(Number("SELECT COUNT(*) FROM FILEDELETEQUEUE WHERE NEXTATTEMPT IS NULL"), 0);
  EXPECT_EQ(cid.Reads(cids), "left");

  TMessageInfo forwarded = Letter(cid, {"BOB"}, "Fwd: Knee");
  forwarded.AttachmentList = cids.AttachmentList;
  ASSERT_EQ(cid.Sends(forwarded), "");
  // With Cid's received copy and his sent one gone, the forwarded copy in Bob's inbox is the last
  // that refers to the files. Deleting that one too has to queue both.
  cid.Messages().DeleteMessage({cids.MessageID, cid.Latest(kSent).MessageID});
  EXPECT_EQ(bob.Reads(bob.Latest(), 1), "right");
  bob.Messages().DeleteMessage({bob.Latest().MessageID});
  EXPECT_EQ(Number("SELECT COUNT(*) FROM FILEDELETEQUEUE WHERE NEXTATTEMPT IS NULL"), 2)
      << "nobody has it any more";

  // While the last copies went, somebody forwarded one of the files.
  Execute(
      "INSERT INTO MESSAGEATTACHMENTLIST (VOLUMEID, LOCALFILEID)"
      " SELECT FIRST 1 'V1', FILENAME FROM FILEDELETEQUEUE WHERE NEXTATTEMPT IS NULL");
  while (!DeleteQueuedFiles(ServerConnection())) continue;
  // Both files were queued, but one has a row in MESSAGEATTACHMENTLIST again. The queue has to
  // look for such rows when it deletes, not just when the file was queued.
  EXPECT_EQ(StoredFiles(), 1u);
}

TEST_F(ConversationTest, AnAnswerLeadsBackToTheQuestionAndReachesAllWhoHadIt) {
  Execute("INSERT INTO MAILBOX (MAILBOXID, MAILBOXNAME) VALUES (7, 'BOX')");
  TMessageInfo letter = Letter(ann, {"BOB", "CID", "BOX"});
  letter.ToUserList[0].UserType = 2;  // as front ends may have it
  ann.Sends(letter);
  const TMessageInfo question = bob.Latest();
  // The recipient with UserType 2 still counts among those the letter is to, and the order is that
  // of the list.
  EXPECT_EQ(question.ToUsers, "BOB; CID; BOX");
  EXPECT_EQ(question.ToUserList[0].FirstReadTime, 0) << "as clients know that it is unread";
  bob.Messages().MarkMessagesReadFlag({question.MessageID}, 1);
  EXPECT_EQ(bob.Messages().GetUnreadMessageCount(), 0);

  TMessageInfo answer = Letter(bob, {"ANN"}, "Re: Knee");
  answer.ReplyMessageID = question.MessageID;
  // The list of the question holds Bob himself as well, so he gets his own answer in his inbox.
  // That copy is used further below.
  for (const TMessageToUserInfo& other : question.ToUserList) answer.ToUserList.Add(other);
  ASSERT_EQ(bob.Sends(answer), "");
  EXPECT_EQ(cid.Latest().Subject, "Re: Knee");
  // Bob answers his copy, whose number means nothing to Ann. In her copy of the answer the
  // reference must point to the message she sent, while Bob's own sent answer keeps the number he
  // gave.
  EXPECT_EQ(ann.Latest().ReplyMessageID, ann.Latest(kSent).MessageID);
  EXPECT_EQ(bob.Latest(kSent).ReplyMessageID, question.MessageID);
  // Asks for what is newer than the letter she sent; the answer is the one such message.
  EXPECT_THAT(ann.Messages().GetNewMessagesEx(ann.Latest(kSent).MessageID), SizeIs(1));

  // Cid's name is changed before Eve takes it over, so no two users share a name at any time.
  Execute("UPDATE USERLIST SET USERNAME = 'CIDNEY' WHERE USERID = :ID", {{"ID", cid.id}});
  Execute("UPDATE USERLIST SET USERNAME = 'CID' WHERE USERID = :ID", {{"ID", eve.id}});
  Execute("UPDATE MAILBOX SET MAILBOXNAME = 'DESK' WHERE MAILBOXID = 7");
  TMessageInfo to_all = Letter(bob, {}, "Re: Re: Knee");
  // These recipients carry both the old addresses and the numbers of users and mailbox. The number
  // has to win: the entry "CID" with Cid's number must reach Cid, not Eve, who is called CID by
  // now.
  to_all.ToUserList = bob.Sees()[0].ToUserList;
  EXPECT_EQ(bob.Sends(to_all), "") << "some have another name by now";
  EXPECT_EQ(cid.Latest().Subject, "Re: Re: Knee");
  EXPECT_THAT(eve.Sees(), IsEmpty()) << "whose name was another's";
}

TEST_F(ConversationTest, WhoGetsAnotherNameCanBeAnsweredAndSendsDrafts) {
  Execute("INSERT INTO MAILBOX (MAILBOXID, MAILBOXNAME) VALUES (7, 'BOX')");
  Execute("INSERT INTO MAILBOXUSER (MAILBOXID, USERID) VALUES (7, :ID)", {{"ID", ann.id}});
  for (const bool is_draft : {false, true}) {
    // Together with the outer loop this makes four letters: one sent and one draft from Ann in her
    // own name, and the same two in the name of the mailbox.
    for (const auto& [sender, kind] : {std::pair("ANN", 0), {"BOX", 1}}) {
      TMessageInfo letter = Letter(ann, {"BOB"});
      letter.FromUserAddress = sender;
      letter.AddressType = kind;
      letter.Status = is_draft ? 1 : 2;
      letter.MessageFolderID = is_draft ? 0 : kSent;
      ASSERT_EQ(ann.Sends(letter), "");
    }
  }
  Execute("UPDATE USERLIST SET USERNAME = 'ANNA' WHERE USERID = :ID", {{"ID", ann.id}});
  Execute("UPDATE USERLIST SET USERNAME = 'ANN' WHERE USERID = :ID", {{"ID", eve.id}});
  Execute("UPDATE MAILBOX SET MAILBOXNAME = 'DESK' WHERE MAILBOXID = 7");
  for (const TMessageInfo& letter : bob.Sees()) {
    TMessageInfo answer = Letter(bob, {letter.FromUserAddress});
    // The answer is addressed to the name in the letter, which may be Eve's by now. The message it
    // replies to is what tells the server who was meant.
    answer.ReplyMessageID = letter.MessageID;
    answer.ToUserList[0].AddressType = letter.AddressType;
    EXPECT_EQ(bob.Sends(answer), "");
  }
  // One answer came to Ann herself and one through the mailbox, of which she is the member.
  EXPECT_THAT(ann.Sees(), SizeIs(2));
  for (TMessageInfo& draft : ann.Sees(0)) {
    // The drafts still bear the former sender, ANN or BOX. They must go out all the same, under
    // the present names.
    draft.Status = 2;
    EXPECT_EQ(ann.Sends(draft), "");
  }
  // The personal letter sent before the change still shows ANN and its draft went out as ANNA.
  // Both letters of the mailbox show DESK, also the one that was delivered under the old name.
  EXPECT_THAT(Each(bob.Sees(), &TMessageInfo::FromUserAddress),
              UnorderedElementsAre("ANN", "DESK", "ANNA", "DESK"));

  // The account was deleted, and made anew.
  Execute("UPDATE MESSAGES SET FROMUSERID = 9999 WHERE FROMUSERADDRESS = 'ANN'");
  TMessageInfo answer = Letter(bob, {"ANN"});
  answer.ReplyMessageID =
      Number("SELECT MAX(MESSAGEID) FROM MESSAGES WHERE STATUS = 0 AND FROMUSERADDRESS = 'ANN'");
  // Neither -1 nor a number without an account leads to a user, so the address decides. ANN is
  // Eve's name by now, and she gets both answers.
  for (const int former : {-1, 9999}) {  // as drafts name their recipients
    answer.ToUserList[0].UserID = former;
    EXPECT_EQ(bob.Sends(answer), "");
  }
  EXPECT_THAT(eve.Sees(), SizeIs(2));
}

TEST_F(ConversationTest, ADraftKeepsItsAttachmentsUntilItIsSent) {
  TMessageInfo draft = Letter(ann, {"BOB"});
  draft.Status = 1;
  draft.MessageFolderID = 0;
  Attach(draft, "a.txt", "A");
  // A name of 154 characters. Further below only its end is checked, so it may be shortened as
  // long as the extension stays.
  Attach(draft, std::string(150, 'b') + ".txt", "B");
  ASSERT_EQ(ann.Sends(draft), "");
  EXPECT_THAT(bob.Sees(), IsEmpty());

  TMessageInfo changed = ann.Latest(0);
  const int id = changed.MessageID;
  // Taken before the attachment is removed, this copy stands for a second form that still lists
  // both.
  TMessageInfo other_window = changed;
  changed.Subject = "Knees";
  TMessageAttachmentInfoList kept;
  kept.Add(changed.AttachmentList[1]);
  changed.AttachmentList = kept;
  ASSERT_EQ(ann.Sends(changed), "");
  // Saving a draft changes it in place and must not make a second one.
  EXPECT_EQ(ann.Latest(0).MessageID, id);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM FILEDELETEQUEUE WHERE NEXTATTEMPT IS NULL"), 1)
      << "the attachment that was removed";

  // Somebody else, or another window, has changed it meanwhile.
  Execute("UPDATE MESSAGES SET COMMENTS = 'x' WHERE MESSAGEID = :ID", {{"ID", id}});
  changed = ann.Latest(0);
  // One less than the stored time makes this look like a form read before the last change, without
  // waiting for the clock.
  changed.LastUpdateTime -= 1;
  changed.Subject = "Lost";
  EXPECT_THAT(ann.Sends(changed), HasSubstr("already been changed by someone"));
  // This form also names an attachment that is gone. The check for a later change has to come
  // first, or the user would read of a missing attachment instead.
  other_window.LastUpdateTime -= 1;
  other_window.Subject = "Lost";
  EXPECT_THAT(ann.Sends(other_window), HasSubstr("already been changed by someone"))
      << "the removed attachment is not the reason";

  changed = ann.Latest(0);
  // UserType 1 moves Bob from the ToUsers to the CcUsers.
  changed.ToUserList[0].UserType = 1;
  ann.Sends(changed);
  changed = ann.Latest(0);
  EXPECT_EQ(changed.CcUsers, "BOB");
  // Still has Status 1 and the number of the draft, which by the time it is saved belongs to a
  // sent message.
  TMessageInfo late = changed;  // as front ends save it by themselves
  late.Subject = "Late";
  changed.Status = 2;
  changed.MessageFolderID = kSent;
  ASSERT_EQ(ann.Sends(changed), "");
  EXPECT_EQ(bob.Reads(bob.Latest()), "B");
  EXPECT_THAT(bob.Latest().AttachmentList[0].FileName, testing::EndsWith("bbb.txt"));
  EXPECT_THAT(ann.Sees(0), IsEmpty());

  // Saving it must neither fail nor turn the sent message back into a draft. It becomes a new
  // draft that has the attachment too, though the file was stored just once.
  EXPECT_EQ(ann.Sends(late), "");
  EXPECT_EQ(ann.Latest(0).Subject, "Late");
  EXPECT_EQ(ann.Reads(ann.Latest(0)), "B");
  EXPECT_EQ(ann.Latest(kSent).MessageID, id) << "a draft of its own, and the message stays sent";
}

TEST_F(ConversationTest, AttachmentsWaitADayForTheirMessage) {
  // Uploads a file without a message; the name also serves as content. EXPECT is used because
  // ASSERT can't stand in a function that returns a value.
  const auto upload = [&](const std::string& name) {
    TMessageInfo files;
    Attach(files, name, name);
    // The size is withheld, so the server has to take it from the content. The 4 that is expected
    // later is the length of "sent".
    files.AttachmentList[0].FileSize = 0;
    std::string guid;
    EXPECT_EQ(ann.Messages().PostAttachment(files.AttachmentList[0], "", "ANN", guid).ErrorMessage,
              "");
    return guid;
  };
  const std::string sent = upload("sent"), fresh = upload("fresh"), forgotten = upload("forgotten");
  TMessageInfo letter = Letter(ann, {"BOB"});
  // Refers to the uploaded file by its GUID and brings no content.
  TMessageAttachmentInfo& attachment = letter.AttachmentList.Add();
  attachment.AttachmentGUID = sent;
  attachment.FileExists = true;
  ASSERT_EQ(ann.Sends(letter), "");
  // The MessageID is still -1, so this makes a second letter with the same file. The new file name
  // must show up in Cid's copy alone; Bob's is checked for "sent" at the end.
  letter.ToUserList[0].MessagingAddress = "CID";
  letter.AttachmentList[0].FileName = "other";
  ASSERT_EQ(ann.Sends(letter), "") << "the same file to somebody else";
  EXPECT_EQ(cid.Latest().AttachmentList[0].FileSize, 4);
  // Makes all rows but that of "fresh" 25 hours old. The rows of "sent" age as well, to show that
  // having a message protects a file and not its age.
  Execute(
      "UPDATE MESSAGEATTACHMENTLIST SET INSERTIONTIME = DATEADD(-25 HOUR TO INSERTIONTIME)"
      " WHERE ATTACHMENTGUID <> :FRESH",
      {{"FRESH", fresh}});

  CoMessageService(ServerConnection()).CleanupMessages();
  while (!DeleteQueuedFiles(ServerConnection())) continue;
  // Left are "sent", which has its letters, and "fresh", which is younger than a day. Only
  // "forgotten" was old and without a message.
  EXPECT_EQ(StoredFiles(), 2u);
  EXPECT_EQ(bob.Reads(bob.Latest()), "sent");
  EXPECT_EQ(bob.Latest().AttachmentList[0].FileName, "sent");
  EXPECT_EQ(bob.Latest().AttachmentList[0].FileSize, 4);
  // The row that still waits for a message is that of "fresh".
  EXPECT_EQ(Number("SELECT COUNT(*) FROM MESSAGEATTACHMENTLIST WHERE MESSAGEID IS NULL"), 1);
}

TEST_F(ConversationTest, AnEmptyFileIsAttachedLikeAnyOther) {
  TMessageInfo letter = Letter(ann, {"BOB"});
  Attach(letter, "empty.txt", "");
  Attach(letter, "full.txt", "full");
  ASSERT_EQ(ann.Sends(letter), "");
  TMessageInfo forwarded = Letter(bob, {"CID"});
  // The list is forwarded as Bob has read it, so the empty file must not be taken for one whose
  // content got lost on the way.
  forwarded.AttachmentList = bob.Latest().AttachmentList;
  ASSERT_EQ(bob.Sends(forwarded), "");
  EXPECT_EQ(cid.Latest().AttachmentList[0].FileName, "empty.txt");
  EXPECT_EQ(cid.Reads(cid.Latest(), 0), "");
  EXPECT_EQ(cid.Reads(cid.Latest(), 1), "full");

  const std::filesystem::path attachments = folder_ / "volume/MessageAttachment";
  // A plain file in place of the folder makes saving fail whatever rights the test runs with,
  // which taking away permissions would not do for root.
  std::filesystem::remove_all(attachments);
  std::ofstream(attachments) << "in the way";
  EXPECT_EQ(ann.Sends(letter), "The attachment can't be saved on the server.");
}

TEST_F(ConversationTest, AnAttachmentThatNeverGotItsRowGoes) {
  TMessageInfo letter = Letter(ann, {"BOB"});
  Attach(letter, "lost", "lost");
  Attach(letter, "kept", "kept");
  ASSERT_EQ(ann.Sends(letter), "");
  Execute("DELETE FROM MESSAGEATTACHMENTLIST WHERE FILENAME = 'lost'");
  // Makes all waiting entries due at once, also that of "kept". What saves that file is its row in
  // MESSAGEATTACHMENTLIST, not the time.
  Execute("UPDATE FILEDELETEQUEUE SET NEXTATTEMPT = UTC_NOW()");
  while (!DeleteQueuedFiles(ServerConnection())) continue;
  EXPECT_EQ(StoredFiles(), 1u);
  EXPECT_EQ(bob.Reads(bob.Latest()), "kept");
}

TEST_F(ConversationTest, ADraftIsItsWritersAloneAndArrivesUnread) {
  TMessageInfo draft = Letter(ann, {"BOB"});
  draft.Status = 1;
  draft.MessageFolderID = 0;
  ASSERT_EQ(ann.Sends(draft), "");
  const int id = ann.Latest(0).MessageID;
  // Ann has read her own draft. This mark must not travel with it, which the unread count at the
  // end shows: Bob has to find 1.
  ann.Messages().MarkMessagesReadFlag({id}, 1);
  draft = ann.Latest(0);

  TMessageInfo taken_over = Letter(eve, {"BOB"}, "Mine");
  taken_over.MessageID = id;
  // The right time of the last change is given, so the refusal can't come from the check for later
  // changes. The draft has to be refused because it isn't Eve's.
  taken_over.LastUpdateTime = draft.LastUpdateTime;
  EXPECT_THAT(eve.Sends(taken_over), HasSubstr("no such message"));

  draft.Status = 2;
  draft.MessageFolderID = kSent;
  ASSERT_EQ(ann.Sends(draft), "");
  EXPECT_EQ(bob.Latest().Subject, "Knee");
  EXPECT_EQ(bob.Messages().GetUnreadMessageCount(), 1);
}

TEST_F(ConversationTest, MailFromOutsideIsReadByWhomTheAddressBelongsTo) {
  Execute("INSERT INTO DIRECTREGISTERED (DIRECTADDRESS, INTERNALUSERID) VALUES ('bob@direct', :ID)",
          {{"ID", bob.id}});
  Execute("INSERT INTO MAILBOX (MAILBOXID, MAILBOXNAME) VALUES (7, 'BOX')");
  Execute("INSERT INTO MAILBOXUSER (MAILBOXID, USERID) VALUES (7, :ID)", {{"ID", cid.id}});
  Execute("INSERT INTO MAILBOXADDRESS (MAILBOXID, MESSAGINGADDRESS) VALUES (7, 'desk@direct')");
  // 901 is for Bob and 902 for the mailbox, both written in other letters than registered. 903 was
  // sent from the address of the mailbox, so its member Cid may see it too. 904 belongs to nobody
  // here.
  const struct {
    int id;
    const char *from, *to;
  } kMail[] = {{901, "x@direct", "BOB@direct"},
               {902, "x@direct", "DESK@direct"},
               {903, "Desk@direct", "y@direct"},
               {904, "x@direct", "y@direct"}};
  for (const auto& [id, from, to] : kMail) {
    Execute(
        "INSERT INTO MESSAGES (MESSAGEID, FROMUSERADDRESS, ADDRESSTYPE, STATUS, MESSAGETYPE,"
        " MESSAGEFOLDERID) VALUES (:ID, :SENDER, 2, 0, 0, 1)",
        {{"ID", id}, {"SENDER", from}});
    Execute(
        "INSERT INTO MESSAGETOUSERLIST (MESSAGEID, MESSAGINGADDRESS, ADDRESSTYPE)"
        " VALUES (:ID, :ADDRESS, 2)",
        {{"ID", id}, {"ADDRESS", to}});
  }
  const auto listed = [](const Person& person) {
    std::vector<int> ids;
    for (const TMessageInfo& message : person.Sees()) ids.push_back(message.MessageID);
    return ids;
  };
  // Counts down from 904 so that the result has the same order as the list, newest first, and the
  // two can be compared as they are.
  const auto known_by_number = [&](const Person& person) {
    std::vector<int> ids;
    for (int id = 904; id > 900; --id) {
      TMessageInfo message;
      person.Messages().GetMessageByID(id, message);
      if (message.MessageID == id) ids.push_back(id);
    }
    return ids;
  };
  EXPECT_THAT(listed(bob), ElementsAre(901));
  EXPECT_THAT(listed(cid), ElementsAre(903, 902));
  EXPECT_THAT(listed(eve), IsEmpty());
  // Whoever knows a number must get exactly what is listed for that person, no more and no less.
  for (const Person* person : {&bob, &cid, &eve})
    EXPECT_EQ(known_by_number(*person), listed(*person));

  // A colleague who gets it, too, takes it from nobody.
  TMessageInfo letter = Letter(ann, {"EVE", "bob@direct"}, "To both");
  letter.Status = 0;
  letter.ToUserList[1].AddressType = 2;
  ASSERT_EQ(ann.Sends(letter), "");
  EXPECT_THAT(eve.Sees(), SizeIs(1));
  ASSERT_THAT(listed(bob), SizeIs(2));
  // The new letter is at index 1, as 901 was inserted by hand with a higher number. It has to name
  // both recipients.
  EXPECT_THAT(bob.Sees()[1].ToUserList, SizeIs(2));
  EXPECT_THAT(listed(cid), SizeIs(2));
  // Bob is now named by user name and by direct address. Both lead to the same person, so his
  // count rises by one, from 2 to 3.
  letter.ToUserList[0].MessagingAddress = "BOB";
  ASSERT_EQ(ann.Sends(letter), "");
  EXPECT_THAT(listed(bob), SizeIs(3)) << "named twice";
}

TEST_F(ConversationTest, ALetterToTheWholeHouseCanBeRead) {
  // Subjects are cut to 250 characters instead of failing. The hundred names of 60 characters add
  // up to over 6000, so the text that lists the recipients has to stand that length, too.
  TMessageInfo letter = Letter(ann, {"BOB"}, std::string(300, 'x'));
  for (int i = 0; i < 100; ++i) {
    TMessageToUserInfo& recipient = letter.ToUserList.Add();
    // These recipients have a number but no address, and all are Cid. The letter must be accepted
    // and reach him once.
    recipient.UserID = cid.id;
    recipient.UserName = std::string(60, 'c');
  }
  ASSERT_EQ(ann.Sends(letter), "");
  EXPECT_EQ(bob.Latest().Subject, std::string(250, 'x'));
  EXPECT_THAT(cid.Sees(), SizeIs(1));
}

TEST_F(ConversationTest, EveryReaderSeesWhoElseHasTheLetter) {
  Execute("INSERT INTO MAILBOX (MAILBOXID, MAILBOXNAME) VALUES (7, 'BOX')");
  TMessageInfo letter = Letter(ann, {"CID", "BOX", "BOB", "EVE"});
  letter.ToUserList[2].UserType = 1;
  letter.ToUserList[3].UserName = "Eve Adams";
  // Set before the letter is sent, because the search further below is for the last name of its
  // sender.
  Execute("UPDATE USERLIST SET LASTNAME = 'Müller' WHERE USERNAME = 'ANN'");
  ASSERT_EQ(ann.Sends(letter), "");
  ASSERT_EQ(bob.Messages().MarkMessagesReadFlag({bob.Latest().MessageID}, 1).ErrorMessage, "");
  for (const Person* reader : {&bob, &cid, &eve}) {
    const TMessageInfo copy = reader->Latest();
    EXPECT_EQ(copy.ToUsers, "CID; BOX; Eve Adams");
    EXPECT_EQ(copy.CcUsers, "BOB");
    // For a mailbox the UserID holds its MailboxID, here 7. The order is that of sending, with the
    // Cc recipient in his place.
    EXPECT_THAT(Each(copy.ToUserList, &TMessageToUserInfo::UserID),
                ElementsAre(cid.id, 7, bob.id, eve.id));
    EXPECT_THAT(Each(copy.ToUserList, &TMessageToUserInfo::UserType), ElementsAre(0, 0, 1, 0));
    // Index 2 is Bob. That he has read the letter shows in his own copy alone; the others see him
    // as unread.
    EXPECT_EQ(copy.ToUserList[2].FirstReadTime > 0, reader == &bob);
    EXPECT_EQ(reader->Messages().GetUnreadMessageCount(), reader == &bob ? 0 : 1);
    // The first two names are found among the recipients, by address and by display name, the
    // third is that of the sender. "muller" has to find "Müller".
    for (const char* const name : {"eve", "adams", "muller"})
      EXPECT_EQ(reader->Messages().GetMessageCount(kInbox, name), 1) << name;
  }

  // It is there for the others when one of them deletes it, and gone with the last one.
  const int sent = Number(
      "SELECT COUNT(*) FROM MESSAGETOUSERLIST T JOIN MESSAGES M ON M.MESSAGEID = T.MESSAGEID"
      " WHERE M.STATUS > 0");
  cid.Messages().DeleteMessage({cid.Latest().MessageID});
  EXPECT_THAT(bob.Latest().ToUserList, SizeIs(4));
  // The administrator's inbox is used to delete the copies that are left, among them that of BOX,
  // which has no members.
  for (const TMessageInfo& copy : CoMessageService(admin_).GetMessagesEx(
           kInbox, "", 0, TMessageOrderEnum::moMessageID, true)) {
    CoMessageService(admin_).DeleteMessage({copy.MessageID});
  }
  EXPECT_EQ(Number("SELECT COUNT(*) FROM MESSAGETOUSERLIST"), sent);

  // Two who delete the last ones at once may leave the names of all.
  ASSERT_EQ(ann.Sends(letter), "");
  // Takes the reference to the shared names from Bob's copy alone. CleanupMessages must keep the
  // names, as other copies still use them.
  Execute("UPDATE MESSAGES SET RECIPIENTLIST = NULL WHERE MESSAGEID = :ID",
          {{"ID", bob.Latest().MessageID}});
  CoMessageService(ServerConnection()).CleanupMessages();
  EXPECT_THAT(cid.Latest().ToUserList, SizeIs(4));
  // Now no copy refers to any list of names, so the cleanup has to remove all of them. These are
  // the rows without a MESSAGEID.
  Execute("UPDATE MESSAGES SET RECIPIENTLIST = NULL");
  CoMessageService(ServerConnection()).CleanupMessages();
  EXPECT_EQ(Number("SELECT COUNT(*) FROM MESSAGETOUSERLIST WHERE MESSAGEID IS NULL"), 0);
}

TEST_F(ConversationTest, ALongAbsenceIsMadeUpForInOrder) {
  // The recursion yields the numbers 1 to 1001, one more than a limit of 1000 would let through.
  // Firebird allows 1024 levels, so this way of making rows can't go much further.
  Execute(
      "INSERT INTO MESSAGES (MESSAGEID, MESSAGEFOLDERID, STATUS, MESSAGETYPE)"
      " WITH RECURSIVE N AS (SELECT 1 AS I FROM RDB$DATABASE"
      " UNION ALL SELECT I + 1 FROM N WHERE I < 1001) SELECT I, 1, 0, 0 FROM N");
  Execute(
      "INSERT INTO MESSAGETOUSERLIST (MESSAGEID, ADDRESSTYPE, USERID)"
      " SELECT MESSAGEID, 0, :EVE FROM MESSAGES",
      {{"EVE", eve.id}});
  const auto news = Each(eve.Messages().GetNewMessagesEx(0), &TMessageInfo::MessageID);
  EXPECT_THAT(news, SizeIs(1001));
  // Newest first, as callers take the number at index 0 for the next question.
  EXPECT_TRUE(std::ranges::is_sorted(news, std::greater()));
}

TEST_F(ConversationTest, UnreadMessagesAreCountedWithoutTheListsOfAllRecipients) {
  // Makes up to 500 rows that name Eve in a list of recipients but belong to no message.
  // RDB$FIELDS just serves as a table with plenty of rows.
  Execute(
      "INSERT INTO MESSAGETOUSERLIST (RECIPIENTLIST, ADDRESSTYPE, USERID)"
      " SELECT FIRST 500 7, 0, CAST(:EVE AS INTEGER) FROM RDB$FIELDS",
      {{"EVE", eve.id}});
  // The procedure and CountReads use the same connection, so that the reads counted are those of
  // this call.
  const LentConnection connection = BorrowConnection(*GetADODBPool());
  ReadRows(*connection,
           "SELECT * FROM GETUNREADMESSAGENUMBER(" + std::to_string(eve.id) + ", -1, 'N', 1)");
  // A search for Eve's rows by user alone would walk over the 500 and exceed the limit.
  EXPECT_LT(CountReads(*connection, "MESSAGETOUSERLIST"), 100);
}

TEST_F(ConversationTest, WhatIsCorrectedAndSentAgainReachesThoseWhoHadTheFirstVersion) {
  ann.Sends(Letter(ann, {"BOB"}, "5 g"));
  TMessageInfo letter = ann.Latest(kSent);
  // A sent message comes back with Status 3; setting 2 asks for sending it again. Unchanged and
  // right after the first time, this counts as a second click and must bring Bob no second copy.
  letter.Status = 2;
  ASSERT_EQ(ann.Sends(letter), "") << "she has clicked twice";
  EXPECT_THAT(bob.Sees(), SizeIs(1));
  letter = ann.Latest(kSent);
  letter.Status = 2;
  // With another subject it is no repetition, so Bob gets a second letter. The first stays as he
  // may have read it, while Ann keeps a single sent message.
  letter.Subject = "5 mg";
  // A time before the creation stands for what an old form may send. The server has to put in its
  // own.
  letter.SendTime = letter.CreateTime - 1;
  letter.ToUserList.Add(letter.ToUserList[0]);
  ASSERT_EQ(ann.Sends(letter), "");
  EXPECT_GE(ann.Latest(kSent).SendTime, letter.CreateTime) << "sent now";
  EXPECT_THAT(Each(bob.Sees(), &TMessageInfo::Subject), ElementsAre("5 mg", "5 g"));
  EXPECT_THAT(ann.Sees(kSent), SizeIs(1));

  TMessageInfo draft = Letter(ann, {"CID"});
  draft.Status = 1;
  draft.MessageFolderID = 0;
  Attach(draft, "a.txt", "A");
  ann.Sends(draft);
  draft = ann.Latest(0);
  // The folder is still 0, that of the drafts. Sending must move the message to the sent ones by
  // itself. The second call repeats the number of the draft, which is a sent message by then.
  draft.Status = 2;
  ASSERT_EQ(ann.Sends(draft), "");
  ASSERT_EQ(ann.Sends(draft), "") << "she has clicked twice";
  EXPECT_THAT(cid.Sees(), SizeIs(1));
  EXPECT_THAT(ann.Sees(0), IsEmpty()) << "no draft any longer";
  EXPECT_THAT(ann.Sees(kSent), SizeIs(2));
}

TEST_F(ConversationTest, ASentMessageIsSentOnceMore) {
  ASSERT_EQ(ann.Sends(Letter(ann, {"BOB", "CID"})), "");
  // Bob keeps his copy and Cid doesn't, so Bob is expected to have one more than Cid from here on.
  cid.Messages().DeleteMessage({cid.Latest().MessageID});
  for (const std::size_t copies : {1, 2}) {
    // Moves all messages a minute back, or sending again would be taken for a second click.
    Execute("UPDATE MESSAGES SET CREATETIME = DATEADD(-1 MINUTE TO CREATETIME)");
    // The second click has to change nothing, so both rounds expect the same counts: Bob 2 and Cid
    // 1 after the first way, 3 and 2 after the second.
    for (int click = 0; click < 2; ++click) {
      TMessageInfo letter = ann.Latest(kSent);
      if (copies == 1) {  // from the list, then from its form
        TMessageStatusUpdateInfoList chosen;
        chosen.Add().MessageID = letter.MessageID;
        chosen[0].Status = letter.Status;
        TMessageInfoList sent;
        EXPECT_EQ(ann.Messages().ResendMessage(chosen, sent).ErrorMessage, "");
      } else {
        letter.Status = 2;
        EXPECT_EQ(ann.Sends(letter), "");
      }
      EXPECT_THAT(bob.Sees(), SizeIs(copies + 1));
      EXPECT_THAT(cid.Sees(), SizeIs(copies));
    }
  }
  Execute("UPDATE MESSAGES SET CREATETIME = DATEADD(-1 MINUTE TO CREATETIME)");
  TMessageInfo letter = ann.Latest(kSent);
  letter.Status = 2;
  // With a recipient added, the letter is passed on instead of sent once more. Eve gets it, while
  // Bob stays at 3 although a minute has gone by again.
  letter.ToUserList.Add(Letter(ann, {"EVE"}).ToUserList[0]);
  EXPECT_EQ(ann.Sends(letter), "");
  EXPECT_THAT(eve.Sees(), SizeIs(1));
  EXPECT_THAT(bob.Sees(), SizeIs(3)) << "who has it already";
}

TEST_F(ConversationTest, AreSortedInWhateverLettersTheirSubjectsAre) {
  for (const char* const subject : {"knee", "Ankle", "élan", "Hip", "Re: Knee"}) {
    ASSERT_EQ(ann.Sends(Letter(ann, {"BOB"}, subject)), "");
  }
  std::vector<std::string> subjects;
  for (const TMessageInfo& message :
       bob.Messages().GetMessagesEx(kInbox, "", 0, TMessageOrderEnum::moSubject, false)) {
    subjects.push_back(message.Subject);
  }
  // Case and accents don't count. By their bytes the order would be Ankle, Hip, Re: Knee, knee,
  // élan.
  EXPECT_THAT(subjects, ElementsAre("Ankle", "élan", "Hip", "knee", "Re: Knee"));
}

TEST_F(ConversationTest, WhoAsksForWhatIsNewMissesNothing) {
  // Ann's letters go to Eve and 60 mailboxes, so storing one takes long. Shorter letters written
  // meanwhile can get higher numbers and still be finished earlier, which is when a reader could
  // miss something.
  std::vector<std::string> house{"EVE"};
  for (int i = 1; i <= 60; ++i) {
    house.push_back("BOX" + std::to_string(i));
    Execute("INSERT INTO MAILBOX (MAILBOXID, MAILBOXNAME) VALUES (:ID, :NAME)",
            {{"ID", i}, {"NAME", house.back()}});
  }
  Execute("INSERT INTO MAILBOXUSER (MAILBOXID, USERID) VALUES (1, :EVE)", {{"EVE", eve.id}});
  // The number of writers still at work. The fourth thread asks until it is 0.
  std::atomic<int> writing = 3;
  int last = 0;
  std::size_t announced = 0;
  const auto ask = [&] {
    const TMessageInfoList latest = eve.Messages().GetNewMessagesEx(last);
    // The list begins with the newest, so this becomes the mark for the next question. A message
    // that appeared later with a lower number would be lost for good, which is what the test looks
    // for.
    if (!latest.empty()) last = latest[0].MessageID;
    announced += latest.size();
  };
  const auto write = [&](const Person& writer, const std::vector<std::string>& to, int letters) {
    // EXPECT goes on after a failure, so the count below is reached and the asking thread comes to
    // its end.
    for (; letters > 0; --letters) EXPECT_EQ(writer.Sends(Letter(writer, to)), "");
    --writing;
  };
  EXPECT_THAT(AtOnce(4,
                     [&](int i) {
                       if (i == 0) write(ann, house, 3);
                       if (i == 1) write(bob, {"EVE"}, 100);
                       if (i == 2) write(cid, {"BOX1"}, 100);
                       while (i == 3 && writing > 0) ask();
                     }),
              IsEmpty());
  // Fetches what was written between the last question and the end of the last writer. No other
  // thread is running any more, so last and announced need no protection.
  ask();
  // Ann's 3 letters reach Eve twice each, by name and through BOX1, which makes 6. Bob and Cid add
  // 100 each.
  EXPECT_EQ(announced, 206u);
}

TEST_F(ConversationTest, AllWhoShareAMailboxMayTidyItAtOnce) {
  Execute("INSERT INTO MAILBOX (MAILBOXID, MAILBOXNAME) VALUES (7, 'BOX')");
  Execute("INSERT INTO MAILBOXUSER (MAILBOXID, USERID) SELECT 7, USERID FROM USERLIST");
  for (int i = 0; i < 20; ++i) ASSERT_EQ(ann.Sends(Letter(ann, {"BOX"})), "");
  IntArray letters;
  for (const TMessageInfo& letter : bob.Sees()) letters.push_back(letter.MessageID);
  AtOnce(8, [&](int i) {
    // Each thread works on a connection of its own, with Bob as the user.
    CoMessageService messages(Another(bob.screen));
    EXPECT_EQ(messages.MarkMessagesReadFlag(letters, 1).ErrorMessage, "");
    // Half of the threads move the letters one way and half the other, while some may have deleted
    // them already. None of the three calls may report an error for letters that are gone or just
    // being changed.
    EXPECT_EQ(messages.ChangeMessageFolder(letters, i % 2 ? kInbox : kDeleted).ErrorMessage, "");
    EXPECT_EQ(messages.DeleteMessage(letters).ErrorMessage, "");
  });
  EXPECT_THAT(bob.Sees(), IsEmpty());
}

TEST_F(ConversationTest, WhatCannotBeSentReachesNobodyAndLeavesNothing) {
  const Person mute("MUTE", /*writes=*/false), gone("GONE");
  Execute("UPDATE USERLIST SET STATUS = 'INACTIVE' WHERE USERNAME = 'GONE'");
  struct Case {
    const char* what;
    TMessageInfo message;
    const char* reason;
  };
  TMessageInfo forged = Letter(eve, {"BOB"});
  forged.FromUserAddress = "ANN";
  // The GUID belongs to no attachment. The place of a file that the message claims must not be
  // used in its stead.
  TMessageInfo foreign = Letter(eve, {"BOB"});
  TMessageAttachmentInfo& unknown = foreign.AttachmentList.Add();
  unknown.FileExists = true;
  unknown.AttachmentGUID = "{00000000-0000-0000-0000-000000000000}";
  unknown.LocalFileID = "/etc/passwd";
  unknown.VolumeID = "V1";
  TMessageInfo lost = Letter(eve, {"BOB"});
  Attach(lost, "kept.txt", "kept");
  Attach(lost, "lost.txt", "lost");
  // The FileSize stays 4, which tells lost content from a file that is really empty and has size
  // 0.
  lost.AttachmentList[1].FileContent = {};
  // Where a wrong recipient is named, Bob stands beside it as a right one. A message has to be
  // refused as a whole, before anybody gets it.
  for (Case& c : std::vector<Case>{{"for nobody", Letter(eve, {}), "choose who"},
                                   {"nobody", Letter(eve, {"BOB", "NOBODY"}), "address : NOBODY"},
                                   {"mute", Letter(eve, {"BOB", "MUTE"}), "no messaging privilege"},
                                   {"gone", Letter(eve, {"BOB", "GONE"}), "GONE is inactive"},
                                   {"forged", forged, "Invalid address : ANN"},
                                   {"foreign file", foreign, "no such attachment"},
                                   {"lost content", lost, "content of lost.txt is missing"}}) {
    SCOPED_TRACE(c.what);
    // Each message has one more good attachment, so there is a file that a refusal could leave
    // behind.
    Attach(c.message, "x.txt", "x");
    EXPECT_THAT(eve.Sends(c.message), HasSubstr(c.reason));
    EXPECT_THAT(bob.Sees(), IsEmpty());
    EXPECT_EQ(StoredFiles(), 0u);
  }

  // A draft may be saved without recipients or with one who can't be reached. The check must then
  // come when it is sent from the list by its number.
  for (const std::vector<std::string>& readers : {std::vector<std::string>{}, {"GONE"}}) {
    TMessageInfo draft = Letter(eve, readers);
    draft.Status = 1;
    draft.MessageFolderID = 0;
    ASSERT_EQ(eve.Sends(draft), "");
    TMessageStatusUpdateInfoList chosen;
    chosen.Add().MessageID = eve.Latest(0).MessageID;
    chosen[0].Status = 1;
    TMessageInfoList sent;
    EXPECT_THAT(eve.Messages().ResendMessage(chosen, sent).ErrorMessage,
                HasSubstr(readers.empty() ? "choose who" : "inactive"))
        << "from the list of drafts";
  }
}

TEST_F(ConversationTest, FoldersOfTheStationStayAndMessagesOfOthersMove) {
  const CoMessageService messages(admin_);
  TMessageFolderInfoList folders, saved, refused;
  TMessageFolderInfo& folder = folders.Add();
  folder.MessageFolderID = -1;
  folder.FolderName = "CASES";
  IntArray keys;
  CoMessageService(admin_).PostMessageFolder(folders, {}, saved, refused, keys);
  ASSERT_THAT(saved, SizeIs(1));
  // Saved as they were read, they stay where they are.
  for (int round = 0; round < 2; ++round) {
    TMessageFolderInfoList all = CoMessageService(admin_).GetMessageFolderList(), ignored;
    // A folder at the top has no parent and must not be shown with a name in its place.
    for (const TMessageFolderInfo& one : all) EXPECT_EQ(one.ParentFolderName, "") << one.FolderName;
    CoMessageService(admin_).PostMessageFolder(all, {}, ignored, refused, keys);
  }
  TMessageFolderInfoList exchanged = CoMessageService(admin_).GetMessageFolderList(), ignored;
  // While one of the two is saved, both would have the same name for a moment. The exchange must
  // go through in a single call.
  std::swap(exchanged[0].FolderName, exchanged[1].FolderName);
  EXPECT_EQ(CoMessageService(admin_)
                .PostMessageFolder(exchanged, {}, ignored, refused, keys)
                .ErrorMessage,
            "");
  ann.Sends(Letter(ann, {"BOB"}));
  const int id = bob.Latest().MessageID;
  bob.Messages().ChangeMessageFolder({id}, saved[0].MessageFolderID);
  EXPECT_THAT(bob.Sees(), IsEmpty());
  EXPECT_THAT(bob.Messages().ChangeMessageFolder({id}, 99).ErrorMessage,
              HasSubstr("no such folder"));

  // Bob may move his messages into the folders but not change the folders themselves; these calls
  // end in an exception and not in a result with an error.
  EXPECT_ANY_THROW(
      bob.Messages().PostMessageFolder({}, {saved[0].MessageFolderID}, folders, refused, keys));
  // Folder 0, that of the drafts, has to be protected like the one that was just added.
  for (const int shared : {saved[0].MessageFolderID, 0}) {
    TMessageFolderInfoList renamed, ignored;
    renamed.Add().MessageFolderID = shared;
    EXPECT_ANY_THROW(bob.Messages().PostMessageFolder(renamed, {}, ignored, refused, keys))
        << shared;
  }
  EXPECT_THAT(CoMessageService(admin_).DeleteMessageFolder({kInbox}).ErrorMessage,
              HasSubstr("can't be deleted"));
  folder.ParentFolderID = saved[0].MessageFolderID;
  // A name that is in use elsewhere is free inside another folder, so both are saved, and the
  // count below is 2.
  for (const char* name : {"OPEN CASES", "SENT"}) {  // as another one is called
    folder.FolderName = name;
    CoMessageService(admin_).PostMessageFolder(folders, {}, ignored, refused, keys);
  }
  EXPECT_EQ(Number("SELECT COUNT(*) FROM MESSAGEFOLDER WHERE PARENTFOLDERID IS NOT NULL"), 2);
  EXPECT_EQ(CoMessageService(admin_).DeleteMessageFolder({saved[0].MessageFolderID}).ErrorMessage,
            "");
  // Bob's letter lay in the deleted folder. It goes to the deleted messages instead of vanishing
  // with it, and no folder with a parent is left.
  EXPECT_EQ(bob.Latest(kDeleted).MessageID, id);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM MESSAGEFOLDER WHERE PARENTFOLDERID IS NOT NULL"), 0);
}

TEST_F(ConversationTest, MessagesStayInSightWhenTheirNewFolderIsJustBeingDeleted) {
  Execute("INSERT INTO MESSAGEFOLDER (MESSAGEFOLDERID, MESSAGEFOLDERNAME) VALUES (60, 'CASES')");
  ann.Sends(Letter(ann, {"BOB"}));
  const int id = bob.Latest().MessageID;
  TDBPostResultInfo result;
  // The letter is moved into folder 60 while that is being deleted. The deletion has to find this
  // letter as well and bring it to the deleted ones.
  DuringChange(
      "EXECUTE BLOCK AS BEGIN"
      " UPDATE MESSAGEFOLDER SET MESSAGEFOLDERORDER = 1 WHERE MESSAGEFOLDERID = 60;"
      " UPDATE MESSAGES SET MESSAGEFOLDERID = 60; END",
      [&] { result = CoMessageService(admin_).DeleteMessageFolder({60}); });
  EXPECT_EQ(result.ErrorMessage, "");
  EXPECT_EQ(bob.Latest(kDeleted).MessageID, id);

  // The folder was deleted above and is needed again for the reverse case, in which it goes while
  // Bob moves a letter into it.
  Execute("INSERT INTO MESSAGEFOLDER (MESSAGEFOLDERID, MESSAGEFOLDERNAME) VALUES (60, 'CASES')");
  DuringChange("DELETE FROM MESSAGEFOLDER WHERE MESSAGEFOLDERID = 60",
               [&] { result = bob.Messages().ChangeMessageFolder({id}, 60); });
  EXPECT_THAT(result.ErrorMessage, HasSubstr("no such folder"));
}

TEST_F(ConversationTest, FoldersLieWhereUsersFindThem) {
  struct Folder {
    int id;
    const char* name;
    int place;
  };
  // Posts the folders in the given order and returns how many were saved and how many refused. A
  // negative number stands for a new folder, and another entry can name it as its place.
  const auto post = [&](std::initializer_list<Folder> sent) {
    TMessageFolderInfoList folders, saved, refused;
    for (const Folder& each : sent) {
      TMessageFolderInfo& folder = folders.Add();
      folder.MessageFolderID = each.id;
      folder.FolderName = each.name;
      folder.ParentFolderID = each.place;
    }
    IntArray keys;
    CoMessageService(admin_).PostMessageFolder(folders, {}, saved, refused, keys);
    EXPECT_EQ(saved.size(), keys.size());
    return std::pair<int, int>(saved.size(), refused.size());
  };
  // Yields the first folder of that name, or a default one if there is none, so it suits only
  // names that occur once.
  const auto find = [&](const std::string& name) {
    for (const TMessageFolderInfo& folder : CoMessageService(admin_).GetMessageFolderList())
      if (folder.FolderName == name) return folder;
    return TMessageFolderInfo();
  };
  // Two of one name are new in others that are new.
  EXPECT_EQ(post({{-3, "MAY", -2},
                  {-2, "2026", -1},
                  {-1, "CASES", 0},
                  {-5, "2026", -4},
                  {-4, "TALKS", 0}}),
            std::pair(5, 0));
  // MAY was sent ahead of its parent and that one ahead of its own, so the server has to sort out
  // the order itself.
  EXPECT_EQ(find("MAY").ParentFolderName, "2026");
  // Both folders called 2026 are saved, each with its own parent, although their names are the
  // same.
  EXPECT_EQ(Number("SELECT COUNT(*) FROM MESSAGEFOLDER F JOIN MESSAGEFOLDER P"
                   " ON P.MESSAGEFOLDERID = F.PARENTFOLDERID AND P.MESSAGEFOLDERNAME IN"
                   " ('CASES', 'TALKS') WHERE F.MESSAGEFOLDERNAME = '2026'"),
            2);
  // CASES is taken, so it is refused together with JUNE inside it and OPEN inside JUNE. BILLS has
  // nothing to do with them and is saved.
  EXPECT_EQ(post({{-1, "CASES", 0}, {-2, "JUNE", -1}, {-3, "OPEN", -2}, {-4, "BILLS", 0}}),
            std::pair(1, 3))
      << "what was to lie in a folder whose name is taken waits for that one";
  // To callers that mean nothing by -1, the second isn't in the first.
  EXPECT_EQ(post({{-1, "A", -1}, {-2, "B", -1}}), std::pair(2, 0));
  EXPECT_EQ(find("B").ParentFolderID, 0);
  EXPECT_EQ(post({{-1, " ", 0}}), std::pair(0, 1)) << "all would see a folder without a name";

  const int a = find("A").MessageFolderID, b = find("B").MessageFolderID;
  EXPECT_EQ(post({{a, "A", b}}), std::pair(1, 0));
  // A lies in B already; B in A would close a circle.
  EXPECT_EQ(post({{b, "B", a}}), std::pair(0, 1)) << "nobody would find either of them";
  // A still lies in B when the first entry is looked at. What counts is how the folders lie after
  // the whole call, and there is no circle then.
  EXPECT_EQ(post({{b, "B", a}, {a, "A", 0}}), std::pair(2, 0));
  EXPECT_EQ(find("B").ParentFolderName, "A");
  EXPECT_EQ(post({{b, "B", 99}}), std::pair(1, 0)) << "a colleague has deleted that one";
  EXPECT_EQ(find("B").ParentFolderID, 0);
}

TEST_F(ConversationTest, TheAddressBookOffersWhoCanBeReached) {
  const Person ben("ben");
  TMessageGetAddressQueryInfo users;
  users.IsUserType = true;
  std::vector<std::string> names;
  for (const TMessageAddressInfo& user : ann.Messages().GetAddressList(users)) {
    names.push_back(user.Address);
  }
  // Sorted without regard to case, or "admin" and "ben" would come last.
  EXPECT_THAT(names, ElementsAre("admin", "ANN", "ben", "BOB", "CID", "EVE"));

  Execute(
      "UPDATE USERLIST SET FIRSTNAME = 'Róbert', MIDDLENAME = 'Łeo', CELLPHONE = '5551234567',"
      " COUNTRY = 'us' WHERE USERID = :ID",
      {{"ID", bob.id}});
  TMessageGetAddressQueryInfo query;
  query.IsUserType = query.IsMailBoxType = true;
  // Accents are ignored, words may be given in either order or just by their beginnings, and
  // commas and hyphens separate words. Each text has to find Bob and nobody else.
  for (const char* typed : {"bob, rób", "bob rob", "robert b", "robert-leo b", "rob"}) {
    query.SearchQuery = typed;
    EXPECT_THAT(ann.Messages().GetAddressList(query), SizeIs(1)) << typed;
  }
  const TMessageAddressInfoList found = ann.Messages().GetAddressList(query);
  ASSERT_THAT(found, SizeIs(1));
  EXPECT_EQ(found[0].Address, "BOB");
  EXPECT_EQ(found[0].AddressName, "BOB, Róbert Łeo");
  EXPECT_EQ(found[0].CellPhoneDisplay, "(555)123-4567");
  EXPECT_EQ(ann.Messages().GetIMAddressInfoByUserID(bob.id).CellPhoneDisplay, "(555)123-4567");
  // Users who write no messages take no place of those who do.
  Execute("UPDATE USERLIST SET LASTNAME = 'Roberts' WHERE USERID = :ID", {{"ID", AddUser("ADA")}});
  query.MaxRecordToFetch = 1;
  EXPECT_THAT(ann.Messages().GetAddressList(query), SizeIs(1));
  query.SearchQuery = "ref";
  EXPECT_THAT(ann.Messages().GetAddressList(query), SizeIs(1)) << "the mailbox of referrals";

  Insert("PATIENTMODULE",
         {{"PATIENTID", "P1"}, {"FAMILYNAME", "Doe"}, {"DIRECTADDRESS", "doe@direct"}});
  query.SearchQuery = "do";
  query.IsPatientType = true;
  Execute("UPDATE GROUPLIST SET ACCESSTYPE = 1 WHERE GROUPNAME = 'EVE'");  // her own studies only
  // Ann sees the patient; Eve, who is restricted, must not find him by searching nor in the list
  // of direct addresses.
  for (const auto& [person, patients] : {std::pair(&ann, 1u), std::pair(&eve, 0u)}) {
    EXPECT_THAT(person->Messages().GetAddressList(query), SizeIs(patients));
    EXPECT_THAT(person->Messages().GetDirectAddressListFromPatient(), SizeIs(patients));
  }
  Execute("UPDATE USERLIST SET DIRECTADDRESS = 'bob@direct' WHERE USERID = :ID", {{"ID", bob.id}});
  TMessageGetAddressQueryInfo direct;
  direct.IsDirectAddressType = true;
  // Both addresses are found in spite of this 1, so users and patients are limited separately.
  direct.MaxRecordToFetch = 1;
  EXPECT_THAT(ann.Messages().GetAddressList(direct), SizeIs(2)) << "of Bob and the patient";
  Insert("DIRECTREGISTERED",
         {{"DIRECTADDRESS", "bob@direct"}, {"INTERNALUSERID", bob.id}, {"DAACTIVE", "N"}});
  EXPECT_THAT(ann.Messages().GetAddressList(direct), SizeIs(1)) << "Bob's is switched off";

  // Those whom she may not see take no place of those whom she may.
  Insert("PATIENTMODULE", {{"PATIENTID", "P2"},
                           {"ISSUEROFPATIENTID", "LAKE"},
                           {"FAMILYNAME", "Doering"},
                           {"DIRECTADDRESS", "doering@direct"}});
  // Eve's group now sees patients of LAKE, which is P2. P1 matches "do" as well but is closed to
  // her, so it must not use up the limit of 1.
  Execute("UPDATE GROUPLIST SET ACCESSTYPE = 4 WHERE GROUPNAME = 'EVE'");
  Execute(
      "INSERT INTO GROUPISSUEROFPATIENTIDS (GROUPID, ISSUEROFPATIENTID)"
      " SELECT GROUPID, 'LAKE' FROM GROUPLIST WHERE GROUPNAME = 'EVE'");
  query.MaxRecordToFetch = 1;
  EXPECT_THAT(eve.Messages().GetAddressList(query), SizeIs(1));

  Insert("PATIENTMODULE", {{"PATIENTID", "P3"},
                           {"FAMILYNAME", "Adams"},
                           {"GIVENNAME", "Doe"},
                           {"DIRECTADDRESS", "adams@direct"}});
  // Adams comes first in the alphabet but matches by the given name. A match by the family name
  // has to rank higher, and the limit leaves room for one.
  EXPECT_EQ(ann.Messages().GetAddressList(query)[0].AddressName, "Doe") << "more likely meant";
}

TEST_F(ConversationTest, AnswersToAMailboxReachAllWhoShareIt) {
  Execute("INSERT INTO MAILBOX (MAILBOXID, MAILBOXNAME) VALUES (7, 'BOX')");
  Execute(
      "INSERT INTO MAILBOXUSER (MAILBOXID, USERID) SELECT 7, USERID FROM USERLIST"
      " WHERE USERNAME IN ('ANN', 'CID')");
  TMessageInfo letter = Letter(ann, {"BOB"});
  // The type says nothing of a mailbox and the name is written differently. The server has to
  // recognize BOX by itself and store the right type, because Bob's answer below copies it.
  letter.FromUserAddress = "Box";  // and the AddressType of a new record
  ASSERT_EQ(ann.Sends(letter), "");
  const TMessageInfo question = bob.Latest();
  TMessageInfo answer = Letter(bob, {question.FromUserAddress});
  answer.ReplyMessageID = question.MessageID;
  answer.ToUserList[0].AddressType = question.AddressType;
  ASSERT_EQ(bob.Sends(answer), "");
  EXPECT_THAT(cid.Sees(), SizeIs(1));

  // Some front ends forward a message as they have read it.
  TMessageInfo forwarded = question;
  // The rest stays as Bob received it, including the sender's type, that of a mailbox, and the
  // inbox as its folder. The server has to correct both from the new sender and status.
  forwarded.MessageID = -1;
  forwarded.Status = 2;
  forwarded.FromUserAddress = "BOB";
  forwarded.ToUserList = Letter(bob, {"EVE"}).ToUserList;
  ASSERT_EQ(bob.Sends(forwarded), "");
  EXPECT_EQ(eve.Latest().AddressType, 0) << "an answer goes to BOB";
  EXPECT_THAT(bob.Sees(kSent), SizeIs(2));
  forwarded.MessageFolderID = 4;  // among the deleted ones
  ASSERT_EQ(bob.Sends(forwarded), "");
  EXPECT_THAT(bob.Sees(kSent), SizeIs(3));
  forwarded.Status = 1;
  // Whatever folder a draft names, it is stored among the drafts.
  for (const int folder : {1, kSent, 4}) {
    forwarded.MessageFolderID = folder;
    ASSERT_EQ(bob.Sends(forwarded), "");
  }
  EXPECT_THAT(bob.Sees(0), SizeIs(3)) << "drafts";
}

TEST_F(ConversationTest, MessagesOutliveTheirMailbox) {
  Execute("INSERT INTO MAILBOX (MAILBOXID, MAILBOXNAME) VALUES (7, 'BOX')");
  Execute("INSERT INTO MAILBOXUSER (MAILBOXID, USERID) VALUES (7, :ID)", {{"ID", cid.id}});
  Execute("INSERT INTO MAILBOXADDRESS (MAILBOXID, MESSAGINGADDRESS) VALUES (7, 'desk@direct')");
  TMessageInfo letter = Letter(ann, {"BOX"});
  // Has to mean the same as -1: the recipient is found by the address.
  letter.ToUserList[0].UserID = 0;  // as in a new record
  ASSERT_EQ(ann.Sends(letter), "");
  Insert("MESSAGES",
         {{"MESSAGEID", 901}, {"STATUS", 0}, {"MESSAGETYPE", 0}, {"MESSAGEFOLDERID", 1}});
  Insert("MESSAGETOUSERLIST",
         {{"MESSAGEID", 901}, {"MESSAGINGADDRESS", "Desk@direct"}, {"ADDRESSTYPE", 2}});
  TMailboxInfoList saved, refused;
  IntArray keys;
  EXPECT_EQ(CoMessageService(admin_).PostMailbox({}, {7}, saved, refused, keys).ErrorMessage, "");
  EXPECT_EQ(Number("SELECT COUNT(*) FROM MAILBOX WHERE MAILBOXID = 7"), 0);
  // One letter was sent to BOX and one came from outside to its address. With the mailbox gone,
  // its former member has to keep both.
  EXPECT_EQ(cid.Messages().GetUnreadMessageCount(), 2);
  EXPECT_THAT(cid.Sees(), SizeIs(2));
  EXPECT_THAT(eve.Sees(), IsEmpty());

  // Whoever gets the address gets its mail.
  Insert("FACILITIES", {{"INTERNALFACILITYID", 901}, {"FACILITYNAME", "North"}});
  // Registered, but without a user, and the mailbox that had it is deleted. So it has to be
  // offered as free.
  Insert("DIRECTREGISTERED",
         {{"DIRECTADDRESS", "desk@direct"}, {"INTERNALUSERID", -1}, {"INTERNALFACILITYID", 901}});
  EXPECT_THAT(CoMessageService(admin_).GetUnlinkedRegisteredDirectAddressList("desk", {}),
              SizeIs(1));
  // The letter from outside follows the address to Eve. The one that was sent to BOX was meant for
  // its members then, and Cid keeps it.
  CoMessageService(admin_).PostMailbox(Mailbox(-1, "NEW BOX", "desk@direct", eve.id), {}, saved,
                                       refused, keys);
  EXPECT_THAT(cid.Sees(), SizeIs(1));
  EXPECT_THAT(eve.Sees(), SizeIs(1));
}

TEST_F(ConversationTest, AMailboxThatIsRenamedInASummaryKeepsItsMembers) {
  TMailboxInfoList saved, refused;
  IntArray keys;
  const int admin = Number("SELECT USERID FROM USERLIST WHERE USERNAME = 'admin'");
  CoMessageService messages(admin_);
  messages.PostMailbox(Mailbox(-1, "CT", "ct@direct", admin), {}, saved, refused, keys);
  // Reads all mailboxes in their short form, changes them and posts them back. The result is 1 as
  // long as CT has both its member and its address; it drops to 0 if either is lost.
  const auto post_summary = [&](const auto& change) {
    TMailboxInfoList summaries = messages.GetMailboxSummaryList();
    for (TMailboxInfo& each : summaries) change(each);
    messages.PostMailbox(summaries, {}, saved, refused, keys);
    return Number(
        "SELECT COUNT(*) FROM MAILBOX B JOIN MAILBOXUSER U ON U.MAILBOXID = B.MAILBOXID"
        " JOIN MAILBOXADDRESS A ON A.MAILBOXID = B.MAILBOXID");
  };
  EXPECT_EQ(post_summary([](TMailboxInfo& each) { each.Description = "Room 2"; }), 1);
  // A list that is absent leaves the members alone, but one that is present and empty removes
  // them.
  EXPECT_EQ(post_summary([](TMailboxInfo& each) { each.UserList.MakePresent(); }), 0);
}

TEST_F(ConversationTest, AnOlderFormOfAMailboxKeepsWhomAColleagueHasAddedAndRemoved) {
  TMailboxInfoList boxes, saved, refused;
  IntArray keys;
  CoMessageService messages(admin_), colleague(LogIn("admin"));
  messages.PostMailbox(Mailbox(-1, "CT", "", ann.id), {}, saved, refused, keys);
  ASSERT_THAT(saved, SizeIs(1));
  // Copied because saved is filled again by the colleague's call. It remembers Ann as the member
  // that this form knows of.
  TMailboxInfoList older = saved;  // the form that has added it
  boxes.Add(colleague.GetMailboxDetail(older[0].MailboxID)).UserList[0].UserID = bob.id;
  colleague.PostMailbox(boxes, {}, saved, refused, keys);
  older[0].Description = "Room 2";
  // The form adds Eve and has left Ann untouched. Only this difference may be applied to what is
  // stored, so Ann, whom the colleague replaced by Bob, must not come back and Bob must not go.
  older[0].UserList.Add().UserID = eve.id;
  messages.PostMailbox(older, {}, saved, refused, keys);
  std::vector<int> users;
  const TMailboxInfo stored = colleague.GetMailboxDetail(older[0].MailboxID);
  for (const TMailboxUserInfo& user : stored.UserList) users.push_back(user.UserID);
  EXPECT_THAT(users, testing::UnorderedElementsAre(bob.id, eve.id));
  EXPECT_EQ(stored.Description, "Room 2");
}

TEST_F(ConversationTest, MailboxesExchangeTheirNamesAndKeepTheirMessages) {
  Execute("INSERT INTO MAILBOX (MAILBOXID, MAILBOXNAME) VALUES (7, 'BOX 1')");
  Execute("INSERT INTO MAILBOX (MAILBOXID, MAILBOXNAME) VALUES (8, 'BOX 2')");
  Execute("INSERT INTO MAILBOX (MAILBOXID, MAILBOXNAME) VALUES (9, 'BOX 3')");
  ASSERT_EQ(ann.Sends(Letter(ann, {"BOX 1"}, "to 7")), "");
  ASSERT_EQ(ann.Sends(Letter(ann, {"BOX 3"}, "to 9")), "");
  // The letter to BOX 3, whose name doesn't change.
  const TMessageInfo untouched = ann.Latest(kSent);
  CoMessageService messages(admin_);
  TMailboxInfoList boxes = messages.GetMailboxSummaryList(), saved, refused;
  const auto box = [&](int id) { return std::ranges::find(boxes, id, &TMailboxInfo::MailboxID); };
  std::swap(box(7)->MailboxName, box(8)->MailboxName);
  IntArray keys;
  EXPECT_EQ(messages.PostMailbox(boxes, {}, saved, refused, keys).ErrorMessage, "");
  // The new name has to be in the sent message and in the copy of the mailbox, hence 2.
  EXPECT_EQ(Number("SELECT COUNT(*) FROM MESSAGES M JOIN MESSAGETOUSERLIST T"
                   " ON T.MESSAGEID = M.MESSAGEID"
                   " WHERE M.SUBJECT = 'to 7' AND T.MESSAGINGADDRESS = 'BOX 2'"),
            2);
  // Letters to other mailboxes must not be touched, or forms that are open on them would be
  // refused as outdated.
  EXPECT_EQ(ann.Latest(kSent).LastUpdateTime, untouched.LastUpdateTime);
  EXPECT_NE(messages.PostMailbox(Mailbox(-1, " ", ""), {}, saved, refused, keys).ErrorMessage, "");
}

TEST_F(ConversationTest, AMailboxCanBeChangedWhoseAddressSeveralPracticesRegistered) {
  Execute("INSERT INTO MAILBOX (MAILBOXID, MAILBOXNAME) VALUES (7, 'BOX')");
  Execute("INSERT INTO MAILBOXADDRESS (MAILBOXID, MESSAGINGADDRESS) VALUES (7, 'desk@direct')");
  for (const int facility : {901, 902}) {
    Insert("FACILITIES",
           {{"INTERNALFACILITYID", facility}, {"FACILITYNAME", std::to_string(facility)}});
    Insert("DIRECTREGISTERED", {{"DIRECTADDRESS", "desk@direct"},
                                {"INTERNALUSERID", bob.id},
                                {"INTERNALFACILITYID", facility}});
  }
  CoMessageService messages(admin_);
  for (const char* description : {"Room 1", "Room 2"}) {
    TMailboxInfoList boxes, saved, refused;
    IntArray keys;
    boxes.Add(messages.GetMailboxDetail(7)).Description = description;
    // The same address appears once for each practice. All entries go back when the form is saved,
    // yet the mailbox must end up with a single row.
    EXPECT_THAT(boxes[0].AddressList, SizeIs(2));
    EXPECT_EQ(messages.PostMailbox(boxes, {}, saved, refused, keys).ErrorMessage, "");
  }
  EXPECT_EQ(Number("SELECT COUNT(*) FROM MAILBOXADDRESS"), 1);
  Execute("DELETE FROM FACILITIES");
  // Without their facilities the registrations must still be listed.
  EXPECT_THAT(messages.GetMailboxDetail(7).AddressList, SizeIs(2)) << "or saving would drop it";
}

TEST_F(ConversationTest, AnAddressBelongsToOneMailbox) {
  TMailboxInfoList saved, refused;
  IntArray keys;
  CoMessageService messages(admin_);
  messages.PostMailbox(Mailbox(-1, "A", "a@direct"), {}, saved, refused, keys);
  ASSERT_THAT(saved, SizeIs(1));
  const int a = saved[0].MailboxID;
  TMailboxInfoList none, next;
  // Addresses are compared without regard to case, and the message repeats the address as it was
  // typed.
  EXPECT_EQ(
      messages.PostMailbox(Mailbox(-2, "B", "A@Direct"), {}, none, refused, keys).ErrorMessage,
      "A@Direct is already in mailbox: A");
  // Mailbox A is deleted in the same call that gives its address to B, so the deletion has to take
  // effect first.
  EXPECT_EQ(messages.PostMailbox(Mailbox(-2, "B", "a@direct"), {a}, next, refused, keys).Status,
            TDBResultStatus::dbrsSuccess);

  // Unlike -1 and -2, this negative number belongs to a mailbox that exists from the start, so
  // posting it changes that one instead of adding another.
  constexpr int kReferrals = -100;
  EXPECT_EQ(messages
                .PostMailbox(Mailbox(kReferrals, "REFERRALS", "a@direct"), {next[0].MailboxID},
                             none, refused, keys)
                .ErrorMessage,
            "");
  TMailboxInfoList renamed = Mailbox(kReferrals, "ORDERS", "a@direct");
  renamed.Add(Mailbox(-1, "REFERRALS", "b@direct")[0]);
  EXPECT_EQ(messages.PostMailbox(renamed, {}, none, refused, keys).ErrorMessage, "")
      << "a new one can have the former name";
  // The second address is too long to be stored. The failed call must not have removed r@direct,
  // which is checked below.
  for (const auto& [address, saved_whole] :
       {std::pair<std::string, bool>("r@direct", true), {std::string(300, 'x'), false}}) {
    const TDBPostResultInfo result =
        messages.PostMailbox(Mailbox(kReferrals, "ORDERS", address), {}, none, refused, keys);
    EXPECT_EQ(result.Status == TDBResultStatus::dbrsSuccess, saved_whole);
  }
  EXPECT_EQ(Number("SELECT COUNT(*) FROM MAILBOXADDRESS WHERE MESSAGINGADDRESS = 'r@direct'"), 1);

  // Eight administrators ask for the same address at once. A check before saving isn't enough
  // here, as all may find it free; just one may get it.
  AtOnce(8, [&](int i) {
    TMailboxInfoList new_ones, others;
    IntArray temporary;
    CoMessageService(admin_).PostMailbox(Mailbox(-1, "C" + std::to_string(i), "c@direct"), {},
                                         new_ones, others, temporary);
  });
  EXPECT_EQ(Number("SELECT COUNT(*) FROM MAILBOXADDRESS WHERE MESSAGINGADDRESS = 'c@direct'"), 1);
}

}  // namespace
}  // namespace station
