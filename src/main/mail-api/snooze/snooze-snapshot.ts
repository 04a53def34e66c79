// What the server shows for a conversation when its snooze ends, even on devices that have not loaded it.

import { bareAddressOf, isFromSelf } from '#shared/mail/addresses.ts'
import { displayNameOf } from '#shared/mail/recipients.ts'
import { cutText } from '#shared/text/cut.ts'
import type { EmailRow } from '#shared/types/email.ts'

export type SnoozeSnapshot = Readonly<{
  latestEmailId: string
  subject?: string | undefined
  fromName?: string | undefined
  fromEmail?: string | undefined
  folderId?: string | undefined
}>

type Member = Pick<EmailRow, 'id' | 'isDraft' | 'subject' | 'from' | 'folders'>
type Owner = Readonly<{ selfEmails?: readonly string[]; inboxFolderId?: string | null }>

const SUBJECT_MAX = 200
const FROM_NAME_MAX = 100

/** Takes the messages of the conversation, newest first. Returns undefined when all of them are drafts. */
export const buildSnoozeSnapshot = (
  members: readonly Member[],
  { selfEmails = [], inboxFolderId }: Owner,
): SnoozeSnapshot | undefined => {
  const sent = members.filter(({ id, isDraft }) => id && !isDraft)
  const shown = pickSnapshotMember(sent, selfEmails)
  if (!shown) return undefined
  return {
    latestEmailId: shown.id,
    subject: cutText(shown.subject.trim(), SUBJECT_MAX) || undefined,
    fromName: cutText(displayNameOf(shown.from), FROM_NAME_MAX) || undefined,
    fromEmail: bareAddressOf(shown.from) || undefined,
    folderId: pickFolderId(shown.folders, inboxFolderId),
  }
}

/** Returns the newest message from somebody else, or simply the newest one. */
const pickSnapshotMember = (
  members: readonly Member[],
  selfEmails: readonly string[],
): Member | undefined => {
  const isFromOthers = ({ from }: Member) => bareAddressOf(from) !== '' && !isFromSelf(from, selfEmails)
  return (selfEmails.length > 0 && members.find(isFromOthers)) || members[0]
}

const pickFolderId = (
  folders: readonly string[] = [],
  inboxFolderId: string | null | undefined,
): string | undefined => folders.find(id => id === inboxFolderId) ?? folders.find(Boolean)

/** Leaves out keys without a value, since for these the server would clear its stored value. */
export const snoozeSnapshotBody = (snapshot: SnoozeSnapshot | undefined) =>
  snapshot && {
    latest_email_id: snapshot.latestEmailId,
    subject: snapshot.subject,
    from_name: snapshot.fromName,
    from_email: snapshot.fromEmail,
    folder_id: snapshot.folderId,
  }
