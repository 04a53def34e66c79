// Lists the rows of the command palette for the text in its field.

import { i18n } from '#renderer/core/i18n/i18n.ts'
import type { IconName } from '#renderer/core/icons.ts'
import { pressesFor } from '#renderer/core/keymap/bindings.ts'
import { CommandId } from '#renderer/core/keymap/command-ids.ts'
import type { FolderKey } from '#shared/mail/folders.ts'
import { senderLabel } from '#shared/mail/recipients.ts'
import { containsTyped } from '#shared/text/plain-letters.ts'
import type { Account } from '#shared/types/account.ts'
import type { EmailRow } from '#shared/types/email.ts'
import { buildSelfAvatarIndex, selfAvatarFor } from '../../../compose/own-photos.ts'

const MAX_RECENT = 8
/**
 * This cap applies to the merged matches of the list and the whole mailbox, while `MAX_RECENT`
 * limits only what an empty field shows.
 */
const MAX_FOUND = 20

/** The callbacks of the actions. An action without one is not offered. */
export type PaletteCallbacks = Readonly<{
  compose: () => void
  composeFromTemplate?: (() => void) | undefined
  manageTemplates?: (() => void) | undefined
  selectAllLoaded: () => void
  /** Must ask first, because it cannot be undone. */
  markAllReadInCurrentFolder?: (() => void) | undefined
  reply?: (() => void) | undefined
  archive?: (() => void) | undefined
  toggleMark?: (() => void) | undefined
  toggleRead?: (() => void) | undefined
  openMail: (email: EmailRow) => void
  selectFolder: (folderKey: FolderKey) => void
}>

export type PaletteInputs = Readonly<{
  open: boolean
  /** The messages of the list, in its order. */
  emails: readonly EmailRow[]
  accounts: readonly Account[]
  /** How many messages `selectAllLoaded` would select. */
  loadedCount?: number
  /**
   * Gates the action together with its callback: the row appears only if this is true and
   * `markAllReadInCurrentFolder` is given.
   */
  canMarkAllRead: boolean
  /**
   * Only 'aggregate' changes the label. 'folder' and a missing value give the same text.
   */
  markAllReadScope?: 'aggregate' | 'folder'
  /**
   * When false, reply, archive, mark and toggle read are left out, even if their callbacks are
   * given.
   */
  hasSelection: boolean
  callbacks: PaletteCallbacks
}>

/** The search result of the whole mailbox for a text. */
export type SearchAnswer = Readonly<{ query: string; emails: readonly EmailRow[] }>

export type PaletteRow = Readonly<{
  /**
   * Starts with the kind of row, such as `action:`, `nav:`, `recent:` or `search:`, so an action
   * named "archive" cannot share an id with a message or a folder.
   */
  id: string
  label: string
  detail?: string
  iconName?: IconName
  /** The sender of a message, whose picture replaces the icon. */
  avatarRaw?: string
  avatarPhotoUrl?: string | null
  /** The keys that run the same command. */
  shortcut?: readonly string[]
  run: () => void
}>

type PaletteSection = Readonly<{
  key: 'commands' | 'actions' | 'nav' | 'recent' | 'search'
  title: string
  rows: readonly PaletteRow[]
}>

/** Lists the sections for a text. One that begins with ">" searches only the actions. */
export const listPaletteSections = (
  inputs: PaletteInputs,
  text: string,
  answer: SearchAnswer,
): readonly PaletteSection[] => listSections(inputs, text, answer).filter(({ rows }) => rows.length > 0)

/**
 * Chooses between three views: actions only after ">", mail matches for other text, and the three
 * start sections for an empty field. Sections may come back without rows here;
 * `listPaletteSections` drops those.
 */
const listSections = (
  inputs: PaletteInputs,
  text: string,
  answer: SearchAnswer,
): readonly PaletteSection[] => {
  const { t } = i18n.global
  // Has to come before the test for any text, because ">" is text too and would otherwise be
  // looked up in the messages.
  if (text.startsWith('>')) {
    // Spaces around the words do not count, so "> arch " looks for "arch".
    const wanted = text.slice(1).trim()
    // Compares with the translated label, so the words to type depend on the language of the
    // interface. Actions that are unavailable now are already gone from the list.
    const rows = listActions(inputs).filter(({ label }) => containsTyped(label, wanted))
    return [{ key: 'commands', title: t('cmdk.sectionCommands'), rows }]
  }
  const title = t('cmdk.sectionRecent')
  // The text is not trimmed, so a single space already counts as a search and hides the start
  // sections.
  if (text)
    return [{ key: 'search', title, rows: toMailRows('search', findEmails(inputs, text, answer), inputs) }]
  return [
    { key: 'actions', title: t('cmdk.sectionActions'), rows: listActions(inputs) },
    { key: 'nav', title: t('cmdk.sectionNav'), rows: listFolders(inputs) },
    { key: 'recent', title, rows: toMailRows('recent', inputs.emails.slice(0, MAX_RECENT), inputs) },
  ]
}

type Action = Readonly<{
  id: string
  label: string
  iconName: IconName
  commandId?: CommandId
  /**
   * Undefined means that the action cannot run now, and `listActions` then leaves its row out.
   */
  run: (() => void) | undefined
}>

const listActions = (inputs: PaletteInputs): readonly PaletteRow[] => {
  const { t } = i18n.global
  // A missing `loadedCount` counts as 0, which withdraws the action that selects all loaded
  // messages.
  const { callbacks, loadedCount = 0, canMarkAllRead, markAllReadScope, hasSelection } = inputs
  // These do not depend on a selection, but each can still drop out when its `run` is undefined.
  const always: readonly Action[] = [
    {
      id: 'compose',
      label: t('cmdk.actionCompose'),
      iconName: 'pen',
      commandId: CommandId.MailComposeNew,
      run: callbacks.compose,
    },
    {
      id: 'compose-from-template',
      label: t('mailTemplates.cmdk.insert'),
      iconName: 'file',
      run: callbacks.composeFromTemplate,
    },
    {
      id: 'manage-templates',
      label: t('mailTemplates.cmdk.manage'),
      iconName: 'settings',
      run: callbacks.manageTemplates,
    },
    {
      id: 'selectAllLoaded',
      label: t('cmdk.actionSelectAllLoaded', { n: loadedCount }, loadedCount),
      iconName: 'check',
      commandId: CommandId.MailSelectAllLoaded,
      run: loadedCount > 0 ? callbacks.selectAllLoaded : undefined,
    },
    {
      id: 'markAllRead',
      label: t(
        markAllReadScope === 'aggregate' ? 'mail.markAllRead.commandAllAccounts' : 'mail.markAllRead.command',
      ),
      iconName: 'mail',
      run: canMarkAllRead ? callbacks.markAllReadInCurrentFolder : undefined,
    },
  ]
  const selectionActions: readonly Action[] = [
    {
      id: 'reply',
      label: t('cmdk.actionReply'),
      iconName: 'reply',
      commandId: CommandId.MailReply,
      run: callbacks.reply,
    },
    {
      id: 'archive',
      label: t('cmdk.actionArchive'),
      iconName: 'archive',
      commandId: CommandId.MailArchive,
      run: callbacks.archive,
    },
    {
      id: 'mark',
      label: t('cmdk.actionMark'),
      iconName: 'star',
      commandId: CommandId.MailToggleMark,
      run: callbacks.toggleMark,
    },
    {
      id: 'toggleRead',
      label: t('cmdk.actionToggleRead'),
      iconName: 'mail',
      commandId: CommandId.MailToggleRead,
      run: callbacks.toggleRead,
    },
  ]
  // Returning an empty array from `flatMap` removes an action, so filtering and mapping happen in
  // one pass and `run` is known to exist in the row. With no selection, a count of 0 and none of
  // the optional callbacks, only "compose" remains.
  return [...always, ...(hasSelection ? selectionActions : [])].flatMap(
    ({ id, label, iconName, commandId, run }) =>
      run
        ? {
            id: `action:${id}`,
            label,
            iconName,
            shortcut: commandId ? pressesFor(commandId).flat() : [],
            run,
          }
        : [],
  )
}

/**
 * Pairs each folder with its icon, in the order of display. `as const` keeps the literal keys,
 * from which the message keys in `listFolders` are built, and `satisfies` checks them without
 * widening.
 */
const FOLDERS = [
  ['inbox', 'inbox'],
  ['drafts', 'draft'],
  ['sent', 'send'],
  ['trash', 'trash'],
] as const satisfies readonly (readonly [FolderKey, IconName])[]

const listFolders = ({ callbacks }: PaletteInputs): readonly PaletteRow[] =>
  FOLDERS.map(([folderKey, iconName]) => ({
    id: `nav:${folderKey}`,
    label: i18n.global.t(`mail.folders.${folderKey}`),
    iconName,
    run: () => callbacks.selectFolder(folderKey),
  }))

/** Finds messages: those in the list at once, and those of all mail when the search for this text has ended. */
const findEmails = ({ emails }: PaletteInputs, text: string, answer: SearchAnswer): readonly EmailRow[] => {
  const wanted = text.toLowerCase()
  // A message matches if any one of the three fields contains the text as typed, ignoring case. A
  // missing sender is treated as empty text.
  const listed = emails.filter(({ subject, from, snippet }) =>
    [subject, from ?? '', snippet].some(field => field.toLowerCase().includes(wanted)),
  )
  // The answer lags behind the field, so it counts only if it was given for exactly this text.
  // With "plan" typed and an answer for "pla", only the matches of the list are shown.
  const others = answer.query === text ? answer.emails : []
  // The list goes first, so its copy of a message is kept when the mailbox search finds the same
  // one.
  const all = [...listed, ...others]
  // Keeps a message only at the first place of its id. For the ids a, b, b, c the second b stands
  // at place 2, but is first found at 1, so it is dropped.
  const isFirst = ({ id }: EmailRow, place: number) => all.findIndex(email => email.id === id) === place
  // Cutting comes after removing duplicates, so that these take none of the 20 places. If the list
  // alone fills them, nothing from the mailbox search is shown.
  return all.filter(isFirst).slice(0, MAX_FOUND)
}

const toMailRows = (
  kind: 'recent' | 'search',
  emails: readonly EmailRow[],
  { accounts, callbacks }: PaletteInputs,
): readonly PaletteRow[] => {
  // Built once for all rows instead of once for each message.
  const ownPhotos = buildSelfAvatarIndex(accounts)
  return emails.map(email => ({
    id: `${kind}:${email.id}`,
    label: email.subject.trim() || i18n.global.t('common.untitled'),
    detail: senderLabel(email.from),
    avatarRaw: email.from ?? '',
    avatarPhotoUrl: email.senderPhotoUrl || selfAvatarFor(ownPhotos, email.from),
    run: () => callbacks.openMail(email),
  }))
}
