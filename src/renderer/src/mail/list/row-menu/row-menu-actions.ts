// The context menu of a line: opens it, and runs its items. The page makes the changes of the mail.

import { computed, nextTick, shallowRef, watch } from 'vue'
import { isRTL } from '#renderer/core/i18n/i18n.ts'
import { useTracking } from '#renderer/core/telemetry/use-tracking.ts'
import { supportsFolderCreation } from '#shared/mail/account-ids.ts'
import { parseContact } from '#shared/mail/recipients.ts'
import type { Folder } from '#shared/types/account.ts'
import { folderCreateFailText, trackFolderCreation } from '../../folder-name.ts'
import { isGroupEmailInView } from '../../group-read.ts'
import { useMail } from '../../mail-facade.ts'
import { MOVE_PICKER_PREFERRED_HEIGHT, MOVE_PICKER_WIDTH } from '../../move-picker-place.ts'
import { listMoveTargets } from '../../shown-folders.ts'
import type { BulkOperations } from '../bulk-operations.ts'
import { describeLine } from '../line-display.ts'
import { flatEntryKey } from '../list-entries.ts'
import type { ListModel } from '../list-model.ts'
import type { ListEntry } from '../list-types.ts'
import {
  findRowAccount,
  findSelectionAround,
  findSourceFolderId,
  readUnloadedMembers,
} from '../row-context.ts'
import { buildMailRowMenuItems, type MailRowMenuAction, type MailRowMenuItem } from './row-menu-items.ts'
import type { RowSnooze } from './row-snooze.ts'
import { type RowTarget, resolveRowTarget } from './row-target.ts'
import { resolveSubmenuPlacement, type SubmenuPlacement } from './submenu-place.ts'

export type RowMenu = ReturnType<typeof useRowMenu>

type Opening = Readonly<{
  entry: ListEntry
  items: readonly MailRowMenuItem[]
  /** The position of the pointer. */
  x: number
  y: number
}>

export type MoveSubmenu = Readonly<{
  place: SubmenuPlacement
  folders: readonly Folder[]
  sourceFolderId: string
  allowCreate: boolean
  createPending: boolean
  createError: string | null
}>

/**
 * A right click, a pick and a key press all end in `findTarget` and the `actions` table, so the
 * same item changes the same mail whichever way it was chosen. Refs are replaced as a whole, since
 * a shallow ref does not notice a change of a field.
 */
export const useRowMenu = (list: ListModel, bulk: BulkOperations, snooze: RowSnooze) => {
  const { props, emit, visibleEntries, listedEmails } = list
  const { track } = useTracking()
  const mail = useMail()

  /** The open menu. A new object for each opening, by which a late answer knows whether the same menu is open. */
  const opening = shallowRef<Opening | null>(null)
  // Set only while `opening` is set: `closeRowMenu` clears both, and `openRowMenuSubmenu` refuses
  // to work without an open menu.
  const submenu = shallowRef<MoveSubmenu | null>(null)
  // Null while no menu is open. The watch below compares keys and not objects, so a list rebuilt
  // with new entries keeps the menu as long as a line with this key is in it.
  const openKey = computed(() => opening.value && flatEntryKey(opening.value.entry))

  // Also ends the wait of `onRowMenuCreateFolder`: a folder that arrives after this gets no mail.
  const closeRowMenu = (): void => {
    opening.value = null
    submenu.value = null
  }
  const closeSubmenu = (): void => {
    submenu.value = null
  }
  watch(list.viewKey, closeRowMenu)
  // The getter gives true when no menu is open, so closing the menu does not count as a line that
  // went away.
  watch(
    () => !openKey.value || visibleEntries.value.some(entry => flatEntryKey(entry) === openKey.value),
    isListed => isListed || closeRowMenu(),
  )

  /** Whether the mail can be moved. It must belong to one account, as a folder does, and must not be snoozed. */
  const canMove = (entry: ListEntry): boolean => {
    const account = findRowAccount(list, entry)
    // Outside a selection the list is empty and `every` holds, which leaves the view and account
    // checks to decide. In a selection, one message of another account, or one that is no longer
    // listed, is enough to take the item away.
    const ids = findSelectionAround(list, entry) ?? []
    return (
      !props.isSnoozedView &&
      Boolean(account?.folders) &&
      findSourceFolderId(list, account) !== null &&
      ids.every(id => listedEmails.value.get(id)?.accountId === account?.id)
    )
  }

  // Serves the menu and `runOnLine` alike, so a key cannot run an action that the menu would not
  // offer for the line at that moment.
  const listItems = (entry: ListEntry): readonly MailRowMenuItem[] => {
    const { isUnread, isStarred } = describeLine(list, entry)
    const sender = parseContact(entry.email.from)
    return buildMailRowMenuItems({
      isGroupRow: isGroupEmailInView(entry.email, props.folderId),
      isDraft: entry.email.isDraft,
      isScheduledView: props.isScheduled,
      isSnoozedView: props.isSnoozedView,
      isSpamView: props.folderKey === 'spam',
      unread: isUnread,
      marked: isStarred,
      canArchive: !props.archiveHidden && !props.isSnoozedView,
      canDelete: !props.deleteHidden && !props.isSnoozedView,
      canSpam: !props.spamHidden,
      canSnooze: snooze.canSnooze(entry),
      canMove: canMove(entry),
      platform: findRowAccount(list, entry)?.platform,
      senderLabel: sender.name,
      hasSenderAddress: sender.address.includes('@'),
    })
  }

  // The scope tells whether the action reached a selection, a conversation or one message. The
  // provider is also used for the tracking of a new folder.
  const describeUse = (entry: ListEntry, { kind }: RowTarget) => ({
    scope: kind,
    provider: findRowAccount(list, entry)?.platform ?? 'unknown',
  })

  // Looks at the selection and the conversation anew at each call. Callers that wait for something
  // must therefore choose whether to resolve before or after the wait.
  const findTarget = (entry: ListEntry): RowTarget => resolveRowTarget(list, bulk, entry)

  /** Marks mail as spam. In the spam folder the same event moves it out. */
  const toggleSpam = (_: ListEntry, target: RowTarget): void =>
    target.change(ids => emit('bulk-spam', ids, 'context_menu'))

  // The record needs a handler for each name in `MailRowMenuAction`, so a new name without one
  // fails the type check. Opening, answering and finding use the message of the line even inside a
  // selection. With three selected messages, `reply` answers that one message, while `archive`
  // goes to the whole selection.
  const actions: Readonly<Record<MailRowMenuAction, (entry: ListEntry, target: RowTarget) => void>> = {
    'open-window': ({ email }) => emit('open-window', email, 'context_menu'),
    reply: ({ email }) => emit('row-compose', 'reply', email),
    'reply-all': ({ email }) => emit('row-compose', 'replyAll', email),
    forward: ({ email }) => emit('row-compose', 'forward', email),
    archive: (_, target) => target.archive(),
    delete: (_, target) => target.remove(),
    'mark-read': (_, target) => target.markRead(true),
    'mark-unread': (_, target) => target.markRead(false),
    // An empty thread id falls back to the id of the entry, and an empty account id to the account
    // of the row's representative, because `||` also skips empty strings.
    unsnooze: ({ id, email, row }) =>
      emit('unsnooze-thread', {
        threadId: email.threadId || id,
        accountId: email.accountId || row.representative.accountId,
      }),
    // Only opens the menu of times. The mail changes when a time is picked there.
    snooze: entry => snooze.openSnoozeForEntry(entry),
    /** Does nothing itself: the item opens the submenu. */
    move: () => {},
    mark: (_, target) => target.mark(true),
    unmark: (_, target) => target.mark(false),
    spam: toggleSpam,
    'not-spam': toggleSpam,
    'report-phishing': (_, target) => target.reportPhishing(),
    'find-from'({ email }) {
      const { address, name } = parseContact(email.from)
      emit('find-emails-from', { email: address, displayName: name })
    },
  }

  // Resolves the target twice: first to learn whether a conversation has to be read, then again so
  // that the messages just read are included. If the view changed during the read, nothing runs,
  // as the entry belongs to the earlier view.
  const runWithMembers = async (entry: ListEntry, action: MailRowMenuAction): Promise<void> => {
    const viewKey = list.viewKey.value
    if (findTarget(entry).kind === 'thread') await readUnloadedMembers(list, entry)
    if (list.viewKey.value === viewKey) actions[action](entry, findTarget(entry))
  }

  return {
    opening,
    openKey,
    submenu,
    closeRowMenu,
    closeSubmenu,

    // In the scheduled view it returns before `preventDefault`, so the event goes on untouched.
    // Otherwise the snooze menu and an earlier row menu are closed first, so a line without items
    // leaves no old menu standing.
    onRowContextMenu(entry: ListEntry, event: MouseEvent): void {
      if (props.isScheduled) return
      event.preventDefault()
      event.stopPropagation()
      snooze.closeSnooze()
      closeRowMenu()
      const items = listItems(entry)
      if (items.length === 0) return
      opening.value = { entry, items, x: event.clientX, y: event.clientY }
      const target = findTarget(entry)
      // Load them now, so that they are known before the user has chosen an action.
      if (target.kind === 'thread') void readUnloadedMembers(list, entry)
      track('mail_row_context_menu_shown', {
        ...describeUse(entry, target),
        item_count: items.length,
        folder: props.folderId || props.folderKey || 'unknown',
      })
    },

    async onRowMenuPick(action: MailRowMenuAction): Promise<void> {
      // Must be read before `closeRowMenu`, which sets `opening` to null.
      const entry = opening.value?.entry
      closeRowMenu()
      if (!entry) return
      const target = findTarget(entry)
      track('mail_row_context_menu_action', { action, ...describeUse(entry, target) })
      // The menu first returns the focus, so that a dialog or a composer takes it from there and keeps it.
      await nextTick()
      // Uses the target from before the wait, so that the tracked scope and the target that runs
      // are the same.
      actions[action](entry, target)
    },

    /** Runs the first of these actions that the line offers, after a key press. Returns that action. */
    runOnLine(entry: ListEntry, wanted: readonly MailRowMenuAction[]): MailRowMenuAction | undefined {
      // The order is that of the menu and not of `wanted`: for `unmark` and `archive` on a starred
      // line that offers both, `archive` is found first.
      const action = listItems(entry).find(item => wanted.includes(item.action))?.action
      // Not awaited, so the returned action tells what was chosen, not that it has already run.
      if (action) void runWithMembers(entry, action)
      return action
    },

    /** `item` is the place of the menu item that opens the submenu. */
    openRowMenuSubmenu(menu: DOMRect, item: DOMRect): void {
      if (!opening.value) return
      const account = findRowAccount(list, opening.value.entry)
      const sourceFolderId = findSourceFolderId(list, account)
      // `canMove` asked for the same before the item was offered, but the account is looked up
      // again here and can have changed since.
      if (!account?.folders || !sourceFolderId) return
      // Each opening starts without a pending request or an error, so the failure of an earlier
      // attempt does not show again.
      submenu.value = {
        place: resolveSubmenuPlacement({
          menu,
          rowTop: item.top,
          submenu: { width: MOVE_PICKER_WIDTH, height: MOVE_PICKER_PREFERRED_HEIGHT },
          viewport: { width: innerWidth, height: innerHeight },
          isRightToLeft: isRTL(),
        }),
        folders: listMoveTargets(account),
        sourceFolderId,
        allowCreate: supportsFolderCreation(account),
        createPending: false,
        createError: null,
      }
    },

    onRowMenuMoveSelect(folderId: string): void {
      const entry = opening.value?.entry
      closeRowMenu()
      if (!entry) return
      const target = findTarget(entry)
      // `created_target` separates a move to an existing folder from one made in the submenu,
      // which sends the same action name.
      const use = { action: 'move', ...describeUse(entry, target), created_target: false }
      track('mail_row_context_menu_action', use)
      target.move(folderId)
    },

    /**
     * Creates a folder and moves the mail into it: the mail that the menu was for when the name was entered, and only
     * while the menu is open.
     */
    async onRowMenuCreateFolder(folderName: string): Promise<void> {
      const opened = opening.value
      const account = opened && findRowAccount(list, opened.entry)
      // The pending flag stops a second Enter from creating a second folder while the first
      // request runs.
      if (!account || !submenu.value || submenu.value.createPending) return
      // Resolved before the request: for a selection, the target keeps the ids selected now, even
      // if the user selects other mail while the folder is created.
      const target = findTarget(opened.entry)
      const use = describeUse(opened.entry, target)
      // Compares the object and not the key, so closing the menu and opening it again on the same
      // line counts as another menu.
      const isStillOpen = () => opening.value === opened && submenu.value !== null
      submenu.value = { ...submenu.value, createPending: true, createError: null }
      try {
        // The folder gets no parent, which the tracking reports as depth 1.
        const { id } = await trackFolderCreation({ depth: 1, provider: use.provider }, () =>
          mail.createFolder({ accountId: account.id, folderName, parentFolderId: null }),
        )
        // The folder exists by now, but with the menu closed no mail is moved into it and no move
        // is tracked.
        if (!isStillOpen()) return
        track('mail_row_context_menu_action', { action: 'move', ...use, created_target: true })
        closeRowMenu()
        target.move(id)
      } catch (error) {
        // A failure after the menu was closed shows nothing. The check of `submenu.value` also
        // tells the compiler that it can be spread below.
        if (!submenu.value || !isStillOpen()) return
        submenu.value = { ...submenu.value, createPending: false, createError: folderCreateFailText(error) }
      }
    },
  }
}
