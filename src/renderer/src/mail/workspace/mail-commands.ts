// The shortcut commands of the mail screen. The user can choose their keys.

import { until } from '@vueuse/core'
import { watch } from 'vue'
import { CommandId } from '#renderer/core/keymap/command-ids.ts'
import { registerCommand, type ShortcutCommand } from '#renderer/core/keymap/commands.ts'
import type { ContextSnapshot } from '#renderer/core/keymap/contexts.ts'
import { acquireShortcutSuspension } from '#renderer/core/keymap/suspension.ts'
import { useSearchStore } from '../search/search-store.ts'
import {
  focusIsTextField,
  inMailListOnly,
  inMailListWithOpenEmail,
  inMailListWithSelection,
  inMailListWithSelectionOrBulk,
  isComposerOnTop,
  isComposerUncovered,
} from './mail-contexts.ts'
import { allowNextRemoval } from './queue/removal-once.ts'
import type { Workspace } from './workspace.ts'
import type { ReplyRequest } from './workspace-context.ts'

type Commands = readonly ShortcutCommand[]

/**
 * Only builds the descriptions and registers nothing. The `when` and `run` functions read the
 * workspace each time they are called, so the list, the reading pane and the composer may be
 * absent now and appear later. The template command is left out, because it comes and goes with
 * its setting.
 */
export const describeMailCommands = (workspace: Workspace): Commands => [
  ...describeActions(workspace),
  ...describeSelecting(workspace),
  ...describeMoving(workspace),
  ...describeThreadCommands(workspace),
  ...describeComposing(workspace),
]

/** Registers the command for templates while they are enabled, which is not known at the start. */
export const useTemplateCommand = (workspace: Workspace): void => {
  const insertTemplate: ShortcutCommand = {
    id: CommandId.ComposeInsertTemplate,
    category: 'compose',
    titleKey: 'mailTemplates.menuLabel',
    // Works in a composer on top as well as from the list. Unlike the commands for sending, it
    // does not ask here where the focus is.
    when: contexts => isComposerOnTop(contexts) || inMailListOnly(contexts),
    run: () => workspace.composeFromTemplate(),
  }
  watch(
    () => workspace.templatesEnabled,
    (isEnabled, _before, onCleanup) => {
      // registerCommand returns the function that takes the command away again. Vue calls it
      // before the next run of this watcher and when the watcher stops, so turning templates off
      // and on leaves one registration and not two.
      if (isEnabled) onCleanup(registerCommand(insertTemplate))
    },
    { immediate: true },
  )
}

const describeActions = (workspace: Workspace): Commands => {
  const { store, state } = workspace

  /** Opens a reply to the open message. Waits until the message is loaded, because its text is quoted. */
  const answer = async (mode: ReplyRequest['mode']): Promise<void> => {
    // The chosen line in the list may differ from the open message. It is then opened first, so
    // that the reply goes to the line the user has chosen.
    const chosen = workspace.list?.findChosenEmail()
    if (chosen) void workspace.selectEmail(chosen, { source: 'keyboard' })
    // Read straight after selectEmail, which is not awaited. The id is that of the chosen message
    // only if selectEmail sets the selection before its first wait. Everything below compares with
    // this id.
    const emailId = store.selectedEmailId
    // Keys that are typed meanwhile belong to the reply, and must not archive the message.
    const endSuspension = acquireShortcutSuspension()
    state.isAnswerDue = true
    // The finally block is essential: if the wait or the composer fails, the shortcuts would
    // otherwise stay suspended and the answer would stay marked as due. Since openComposer is
    // awaited, both last until it has finished.
    try {
      // The wait ends when the user opens another message.
      await until(() => store.detailLoading && store.selectedEmailId === emailId).toBe(false)
      // Read anew, because the wait ends in several ways. If the user goes from message A to
      // message B meanwhile, emailId is A and selectedEmailId is B, so no composer opens. If
      // loading failed, there may be no detail, or still that of an earlier message, whose text
      // must not be quoted.
      const { detail: origin, selectedEmailId } = store
      if (origin && origin.id === emailId && emailId === selectedEmailId)
        await workspace.openComposer(mode, { origin, source: 'shortcut' })
    } finally {
      state.isAnswerDue = false
      endSuspension()
    }
  }
  /** False while the pane of several selected messages covers the open message. */
  const isEmailInView = (contexts: ContextSnapshot) =>
    inMailListWithOpenEmail(contexts) && !contexts.has('mail.hasBulkSelection')

  return [
    {
      id: CommandId.MailComposeNew,
      category: 'mail',
      titleKey: 'mail.toolbar.newMail',
      when: inMailListOnly,
      run: () => workspace.openComposer('new', { source: 'shortcut' }),
    },
    {
      id: CommandId.MailReply,
      category: 'mail',
      titleKey: 'mail.detail.reply',
      when: isEmailInView,
      run: () => answer('reply'),
    },
    {
      id: CommandId.MailReplyAll,
      category: 'mail',
      titleKey: 'mail.detail.replyAll',
      when: isEmailInView,
      run: () => answer('replyAll'),
    },
    {
      id: CommandId.MailForward,
      category: 'mail',
      titleKey: 'mail.detail.forward',
      when: isEmailInView,
      run: () => answer('forward'),
    },
    {
      id: CommandId.MailArchive,
      category: 'mail',
      titleKey: 'titlebar.archive',
      when: inMailListWithSelectionOrBulk,
      once: true,
      run: () => {
        // Comes before both ways of archiving below, so that it applies whichever of them runs.
        allowNextRemoval()
        // The chosen line of the list has priority. Only when the list reports that it did
        // nothing, or is not there at all, does the command go on to onPrimaryArchive. A truthy
        // result from actOnChosenLine therefore means that the work is done. The commands for
        // deleting, spam, read state and stars follow the same pattern.
        return workspace.list?.actOnChosenLine('archive') || workspace.onPrimaryArchive('shortcut')
      },
    },
    {
      id: CommandId.MailSnooze,
      category: 'mail',
      titleKey: 'mail.snooze.snooze',
      // Several messages cannot be snoozed at once. In the list of snoozed mail the command changes the time.
      when: contexts =>
        inMailListOnly(contexts) &&
        !contexts.has('mail.hasBulkSelection') &&
        (store.isSnoozedView || !workspace.hideSnoozeAction),
      run: () => workspace.list?.openSnoozeForSelection(),
    },
    {
      id: CommandId.MailDelete,
      category: 'mail',
      titleKey: 'titlebar.trash',
      // Deleted mail would stay in the list of snoozed mail until its time.
      when: contexts => inMailListWithSelectionOrBulk(contexts) && !store.isSnoozedView,
      once: true,
      run: () => {
        allowNextRemoval()
        return workspace.list?.actOnChosenLine('delete') || workspace.onPrimaryDelete('shortcut')
      },
    },
    {
      id: CommandId.MailMarkSpam,
      category: 'mail',
      titleKey: 'shortcuts.toggleSpam',
      when: inMailListWithSelectionOrBulk,
      once: true,
      // The command works in both directions, so the list is offered both actions for its line.
      run: () => workspace.list?.actOnChosenLine('spam', 'not-spam') || workspace.onPrimarySpam('shortcut'),
    },
    {
      id: CommandId.MailToggleRead,
      category: 'mail',
      titleKey: 'shortcuts.toggleRead',
      when: inMailListWithSelectionOrBulk,
      run: () =>
        workspace.list?.actOnChosenLine('mark-read', 'mark-unread') ||
        workspace.onPrimaryToggleRead('shortcut'),
    },
    {
      id: CommandId.MailToggleMark,
      category: 'mail',
      titleKey: 'shortcuts.toggleStar',
      when: inMailListWithSelectionOrBulk,
      run: () => workspace.list?.actOnChosenLine('mark', 'unmark') || workspace.onPrimaryToggleMarkShortcut(),
    },
    {
      id: CommandId.MailUnsubscribe,
      category: 'mail',
      titleKey: 'mail.detail.unsubscribe',
      // Depends on the loaded message and not just on the selection: the command is off until the
      // detail is there, and for mail that offers no way to unsubscribe.
      when: contexts => isEmailInView(contexts) && Boolean(store.detail?.unsubscribe),
      run: () => workspace.onUnsubscribe(),
    },
    {
      id: CommandId.MailPrint,
      category: 'mail',
      titleKey: 'mail.detail.print',
      when: inMailListWithOpenEmail,
      run: () => workspace.readingPane?.openPrintPreview(),
    },
    {
      id: CommandId.MailOpenInWindow,
      category: 'mail',
      titleKey: 'mail.detail.openWindow',
      when: inMailListWithSelection,
      // Turns null into undefined, as if the argument had been left out. The choice of the message
      // is then up to openEmailInWindow.
      run: () => workspace.openEmailInWindow(workspace.list?.findChosenEmail() ?? undefined, 'shortcut'),
    },
    {
      id: CommandId.MailUndoSend,
      category: 'mail',
      titleKey: 'shortcuts.undoSend',
      // Works on every screen: the user may already be writing the next message or looking at the calendar. Not in a
      // text field, which has its own undo, perhaps on the same keys.
      when: contexts => contexts.has('send.undoPending') && !focusIsTextField(),
      run: () => workspace.onUndoSendShortcut(),
    },
  ]
}

const describeSelecting = (workspace: Workspace): Commands => {
  const { store } = workspace
  // Prefers the chosen line to the open message: with A open and B chosen, selecting starts at B.
  // It is worked out at each key press, so it follows the user through the list.
  const findStart = () => workspace.list?.findChosenEmail()?.id ?? store.selectedEmailId
  const extend = (direction: 1 | -1) => workspace.list?.extendBulkSelection(direction, findStart())
  return [
    {
      id: CommandId.MailBulkSelectToggle,
      category: 'mail',
      titleKey: 'shortcuts.select',
      when: inMailListWithOpenEmail,
      run: () => workspace.list?.toggleBulkSelectById(findStart() ?? ''),
    },
    {
      id: CommandId.MailBulkExtendDown,
      category: 'mail',
      titleKey: 'shortcuts.selectDown',
      when: inMailListWithSelectionOrBulk,
      run: () => extend(1),
    },
    {
      id: CommandId.MailBulkExtendUp,
      category: 'mail',
      titleKey: 'shortcuts.selectUp',
      when: inMailListWithSelectionOrBulk,
      run: () => extend(-1),
    },
    {
      id: CommandId.MailSelectAllLoaded,
      category: 'mail',
      titleKey: 'mail.list.selectAll',
      // Text fields and the text of the focused message have their own "select all".
      when: contexts =>
        inMailListOnly(contexts) &&
        !focusIsTextField() &&
        !(document.activeElement instanceof HTMLIFrameElement),
      run: () => workspace.list?.selectAllLoaded(),
    },
  ]
}

const describeMoving = (workspace: Workspace): Commands => {
  // Runs while the commands are built and not at a key press, so the search store must be usable
  // by then. openOverlay is later called on its own and not as a method of the store.
  const { openOverlay } = useSearchStore()
  // In the calls with a number, 1 leads down and -1 leads up, also for the ends of the list: -1 is
  // the top. `as const` keeps each line a tuple, so that the id, the title and the function keep
  // their own types when they are taken apart below.
  const moves = [
    [CommandId.NavListNext, 'shortcuts.nextConversation', () => workspace.tryAdvanceListRow(1)],
    [CommandId.NavListPrev, 'shortcuts.previousConversation', () => workspace.tryAdvanceListRow(-1)],
    [CommandId.NavMessageDown, 'shortcuts.nextMessage', () => workspace.advanceMessage(1)],
    [CommandId.NavMessageUp, 'shortcuts.previousMessage', () => workspace.advanceMessage(-1)],
    [CommandId.NavScrollDown, 'shortcuts.readOn', () => workspace.smartScrollOrAdvance(1)],
    [CommandId.NavScrollUp, 'shortcuts.readBack', () => workspace.smartScrollOrAdvance(-1)],
    [CommandId.NavJumpTop, 'shortcuts.firstMessage', () => workspace.jumpToListEnd(-1)],
    [CommandId.NavJumpBottom, 'shortcuts.lastMessage', () => workspace.jumpToListEnd(1)],
    [CommandId.NavFocusSearch, 'shortcuts.search', openOverlay],
    [CommandId.NavGoInbox, 'mail.folders.inbox', () => workspace.showFolder('inbox')],
    [CommandId.NavGoSent, 'mail.folders.sent', () => workspace.showFolder('sent')],
    [CommandId.NavGoArchive, 'mail.folders.archive', () => workspace.showFolder('archive')],
    [CommandId.NavGoTrash, 'mail.folders.trash', () => workspace.showFolder('trash')],
    [CommandId.NavGoSpam, 'mail.folders.spam', () => workspace.showFolder('spam')],
  ] as const
  // All lines share one condition. A command that must also work elsewhere, such as in the
  // composer, does not fit into this table.
  return moves.map(([id, titleKey, run]) => ({ id, category: 'nav', titleKey, when: inMailListOnly, run }))
}

const describeThreadCommands = (workspace: Workspace): Commands => {
  const { store } = workspace
  // Finds the key by which the list knows a conversation: the thread id, or the message's own id
  // where there is no thread. `||` is used so that an empty thread id also leads to the message
  // id. The chosen line again goes before the selection in the store.
  const findKey = () => {
    const email = workspace.list?.findChosenEmail() ?? store.selection
    return email?.threadId || email?.id || ''
  }
  // Passes on the state that is wanted, so expanding an open conversation asks for it to be open
  // again. The toggle command leaves the direction to the list.
  const setOpen = (open: boolean) => workspace.list?.setThreadOpenByKey(findKey(), open)
  return [
    {
      id: CommandId.ThreadNextMessage,
      category: 'thread',
      titleKey: 'shortcuts.nextMessage',
      when: inMailListWithOpenEmail,
      run: () => workspace.navigateThreadMessage(1),
    },
    {
      id: CommandId.ThreadPrevMessage,
      category: 'thread',
      titleKey: 'shortcuts.previousMessage',
      when: inMailListWithOpenEmail,
      run: () => workspace.navigateThreadMessage(-1),
    },
    {
      id: CommandId.ThreadToggleOpen,
      category: 'thread',
      titleKey: 'shortcuts.toggleThread',
      when: inMailListWithSelection,
      run: () => workspace.list?.toggleThreadByKey(findKey()),
    },
    {
      id: CommandId.ThreadExpand,
      category: 'thread',
      titleKey: 'shortcuts.expandThread',
      when: inMailListWithSelection,
      run: () => setOpen(true),
    },
    {
      id: CommandId.ThreadCollapse,
      category: 'thread',
      titleKey: 'shortcuts.collapseThread',
      when: inMailListWithSelection,
      run: () => setOpen(false),
    },
  ]
}

const describeComposing = (workspace: Workspace): Commands => {
  /**
   * True only while the focus is in the message: the same keys have other meanings in the list and in the assistant,
   * and nothing must be sent by mistake.
   */
  const isWriting = (contexts: ContextSnapshot): boolean => {
    const focused = document.activeElement
    // The assistant's panel can lie inside the composer pane, so being within the pane is not
    // enough. `closest` also tests the focused element itself.
    const isInMessage = focused?.closest('.composer-pane') && !focused.closest('.ai-panel')
    // Having no focus, which the browser reports as the body or as null, does not count as being
    // elsewhere. After a click on an empty area the keys for sending still work, while with the
    // focus on a button in the list they do not.
    const isElsewhere = focused && focused !== document.body && !isInMessage
    // An open menu has the focus, so it need not be checked here.
    return isComposerUncovered(contexts) && !isElsewhere
  }
  return [
    {
      id: CommandId.ComposeSend,
      category: 'compose',
      titleKey: 'compose.send',
      when: isWriting,
      once: true,
      run: () => workspace.composerRef?.send(),
    },
    {
      id: CommandId.ComposeSendAndArchive,
      category: 'compose',
      titleKey: 'shortcuts.sendAndArchive',
      when: isWriting,
      once: true,
      run: () => workspace.sendAndArchive(),
    },
  ]
}
