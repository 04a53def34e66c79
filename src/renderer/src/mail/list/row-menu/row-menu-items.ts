// Decides which items the context menu of a line offers.

import type { ContextMenuItem } from '#renderer/components/context-menu-item.ts'
import { canonicalPlatform } from '#shared/mail/account-ids.ts'

/**
 * The names with an opposite exclude each other: a line offers at most one of `mark-read` and
 * `mark-unread`, `mark` and `unmark`, `snooze` and `unsnooze`, `spam` and `not-spam`.
 */
export type MailRowMenuAction =
  | 'open-window'
  | 'reply'
  | 'reply-all'
  | 'forward'
  | 'archive'
  | 'delete'
  | 'mark-read'
  | 'mark-unread'
  | 'unsnooze'
  | 'snooze'
  | 'move'
  | 'mark'
  | 'unmark'
  | 'spam'
  | 'not-spam'
  | 'report-phishing'
  | 'find-from'

export type MailRowMenuItem = ContextMenuItem & Readonly<{ action: MailRowMenuAction }>

/**
 * The flags have a rank: the scheduled view is checked first, then a group row, then a draft. For
 * the last two most other flags have no effect, so `canArchive` does nothing for a draft.
 */
export type MailRowMenuContext = Readonly<{
  /** A post of a group mailbox, which cannot be changed. */
  isGroupRow: boolean
  isDraft: boolean
  isScheduledView: boolean
  isSnoozedView: boolean
  isSpamView: boolean
  unread: boolean
  marked: boolean
  canArchive: boolean
  canDelete: boolean
  canSpam: boolean
  canSnooze: boolean
  canMove: boolean
  /** The provider of the line's account. */
  platform: string | undefined
  senderLabel: string
  hasSenderAddress: boolean
}>

/**
 * False stands for an item that is not offered, which lets a condition be written as `condition &&
 * item`. The builder filters it out.
 */
type Offer = MailRowMenuItem | false

/** Builds the items in groups, with a separator between the groups that are not empty. */
export const buildMailRowMenuItems = (row: MailRowMenuContext): readonly MailRowMenuItem[] => {
  // With an empty list the caller opens no menu at all.
  if (row.isScheduledView) return []
  // Empty groups go before the separators are set. A draft that cannot be deleted gives an empty
  // group and then `find-from`, which becomes the first group and so has no separator above it.
  return listGroups(row)
    .map(offers => offers.filter(offer => offer !== false))
    .filter(items => items.length > 0)
    .flatMap((items, group) =>
      items.map((item, index) => (group > 0 && index === 0 ? { ...item, separatorBefore: true } : item)),
    )
}

/**
 * The first three offers are built ahead because the short lists for group rows and drafts share
 * them with the full list.
 */
const listGroups = (row: MailRowMenuContext): readonly (readonly Offer[])[] => {
  const sender = row.senderLabel.trim()
  const openWindow: Offer = !row.isDraft && {
    action: 'open-window',
    icon: 'external',
    i18nKey: 'mail.rowContextMenu.openInNewWindow',
  }
  const remove: Offer = row.canDelete && {
    action: 'delete',
    icon: 'trash',
    i18nKey: 'titlebar.trash',
    danger: true,
  }
  // A label of spaces alone counts as no sender, since the item would have no name to show.
  const findFrom: Offer = sender !== '' &&
    row.hasSenderAddress && {
      action: 'find-from',
      icon: 'search',
      i18nKey: 'mail.rowContextMenu.findFrom',
      i18nParams: { sender },
    }
  // Comes before the draft check, so a group row never offers `delete`, even when it is a draft.
  if (row.isGroupRow) return [[openWindow], [findFrom]]
  if (row.isDraft) return [[remove], [findFrom]]
  // The order here is the order on the screen. In the snoozed view `unsnooze` is offered whatever
  // `canSnooze` says, and in the spam view `report-phishing` is left out.
  return [
    [openWindow],
    [
      { action: 'reply', icon: 'reply', i18nKey: 'mail.detail.reply' },
      { action: 'reply-all', icon: 'replyAll', i18nKey: 'mail.detail.replyAll' },
      { action: 'forward', icon: 'forward', i18nKey: 'mail.detail.forward' },
    ],
    [
      row.canArchive && { action: 'archive', icon: 'archive', i18nKey: 'titlebar.archive' },
      remove,
      row.unread
        ? { action: 'mark-read', icon: 'mailOpen', i18nKey: 'titlebar.markRead' }
        : { action: 'mark-unread', icon: 'mailUnread', i18nKey: 'titlebar.markUnread' },
      row.isSnoozedView
        ? { action: 'unsnooze', icon: 'alarmOff', i18nKey: 'mail.snooze.unsnooze' }
        : row.canSnooze && { action: 'snooze', icon: 'alarmSnooze', i18nKey: 'mail.snooze.snooze' },
    ],
    [
      row.canMove && {
        action: 'move',
        icon: isGmail(row) ? 'tag' : 'folder',
        i18nKey: moveActionI18nKey(row),
        submenu: true,
      },
      row.marked
        ? { action: 'unmark', icon: 'star', i18nKey: 'titlebar.unmark' }
        : { action: 'mark', icon: 'star', i18nKey: 'titlebar.mark' },
      row.canSpam &&
        (row.isSpamView
          ? { action: 'not-spam', icon: 'mailCheck', i18nKey: 'titlebar.notSpam' }
          : { action: 'spam', icon: 'spam', i18nKey: 'titlebar.spam' }),
      row.canSpam &&
        !row.isSpamView && {
          action: 'report-phishing',
          icon: 'shieldAlert',
          i18nKey: 'titlebar.reportPhishing',
        },
    ],
    [findFrom],
  ]
}

/**
 * Compares the canonical name, as the platform comes straight from the account and is undefined
 * when no account was found.
 */
const isGmail = ({ platform }: Pick<MailRowMenuContext, 'platform'>): boolean =>
  canonicalPlatform(platform) === 'gmail'

/**
 * Rests on the same test as the icon, so the tag goes with the text for labels and the folder with
 * the text for folders.
 */
const moveActionI18nKey = (row: Pick<MailRowMenuContext, 'platform'>): string =>
  isGmail(row) ? 'mail.rowContextMenu.moveToLabel' : 'mail.rowContextMenu.moveToFolder'
