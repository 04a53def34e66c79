/*
 * Lists the keys that commands have until the user chooses others. The order of the rows carries
 * meaning: bindings with the same keys are looked up in this order, so "mod+k" reaches the link
 * command of the composer before the command palette. Each row becomes one binding per
 * combination, and a second table is derived from the first for right-to-left languages. A row
 * that is moved can therefore change which command a shared key runs.
 */
import { CommandId as Id } from './command-ids.ts'

/**
 * A string is one press, a list is a sequence such as g and then i. A list of a single key would
 * match nothing, as sequences need at least two.
 */
type Combo = string | readonly string[]

// Of the commands that share a key, the first that is available runs: the composer lies above the list, and Escape
// closes what lies on top.
const DEFAULT_KEYS: readonly (readonly [Id, ...combos: readonly Combo[]])[] = [
  [Id.AppDismissDialog, 'escape'],
  [Id.AppDismissTranslatePreview, 'escape'],
  [Id.AppDismissAttachSource, 'escape'],
  [Id.AppDismissAiWrite, 'escape'],

  [Id.ComposeSend, 'mod+enter'],
  [Id.ComposeSendAndArchive, 'mod+shift+enter'],
  [Id.ComposeToggleVoiceInput, 'mod+shift+m'],
  [Id.ComposeInsertLink, 'mod+k'],
  [Id.ComposeAiWrite, 'mod+shift+k'],
  [Id.ComposeInsertTemplate, 'mod+shift+t'],
  [Id.ComposeClearFormatting, 'mod+\\'],
  [Id.ComposeFormatBold, 'mod+b'],
  [Id.ComposeFormatItalic, 'mod+i'],
  [Id.ComposeFormatUnderline, 'mod+u'],
  [Id.ComposeFormatStrikethrough, 'mod+shift+x'],
  [Id.ComposeFormatBulletList, 'mod+shift+8'],
  [Id.ComposeFormatNumberedList, 'mod+shift+7'],
  [Id.ComposeFormatIndent, 'mod+]'],
  [Id.ComposeFormatOutdent, 'mod+['],

  [Id.AppOpenCommandPalette, 'mod+k'],
  [Id.AppOpenSettings, 'mod+,'],
  [Id.AppOpenShortcutsHelp, '?'],

  [Id.MailComposeNew, 'mod+n'],
  [Id.MailReply, 'r'],
  [Id.MailReplyAll, 'a'],
  [Id.MailForward, 'f'],
  [Id.MailArchive, 'e'],
  [Id.MailSnooze, 'h'],
  [Id.MailDelete, '#', 'delete'],
  [Id.MailToggleRead, 'u'],
  [Id.MailToggleMark, 's'],
  [Id.MailMarkSpam, '!'],
  [Id.MailUnsubscribe, 'mod+u'],
  [Id.MailPrint, 'mod+p'],
  [Id.MailOpenInWindow, 'shift+o'],
  [Id.MailUndoSend, 'z'],
  [Id.MailBulkSelectToggle, 'x'],
  [Id.MailBulkExtendDown, 'shift+j'],
  [Id.MailBulkExtendUp, 'shift+k'],
  [Id.MailSelectAllLoaded, 'mod+a'],

  [Id.NavListNext, 'j'],
  [Id.NavListPrev, 'k'],
  [Id.NavMessageDown, 'arrowdown'],
  [Id.NavMessageUp, 'arrowup'],
  [Id.NavFocusSearch, '/'],
  [Id.NavScrollDown, 'space'],
  [Id.NavScrollUp, 'shift+space'],
  [Id.NavJumpTop, 'home'],
  [Id.NavJumpBottom, 'end'],
  [Id.NavGoInbox, ['g', 'i']],
  [Id.NavGoSent, ['g', 's']],
  [Id.NavGoArchive, ['g', 'a']],
  [Id.NavGoTrash, ['g', 't']],
  [Id.NavGoSpam, ['g', 'p']],

  [Id.AgentTodoNext, 'arrowdown', 'j'],
  [Id.AgentTodoPrevious, 'arrowup', 'k'],

  [Id.ThreadNextMessage, 'n'],
  [Id.ThreadPrevMessage, 'p'],
  [Id.ThreadToggleOpen, 'o'],
  [Id.ThreadExpand, 'arrowright'],
  [Id.ThreadCollapse, 'arrowleft'],
]

/**
 * The row of `MailDelete` gives two bindings, "#" and "delete". Both work, but labels show the
 * first, so the order within a row matters too. A sequence stays whole, because only the rows are
 * flattened.
 */
export const DEFAULT_BINDINGS = DEFAULT_KEYS.flatMap(([commandId, ...combos]) =>
  combos.map(combo => ({ commandId, combo })),
)

/** A conversation opens towards the end of the line and closes towards its start. */
export const RIGHT_TO_LEFT_BINDINGS = DEFAULT_BINDINGS.map(({ commandId, combo }) => ({
  commandId,
  combo: combo === 'arrowright' ? 'arrowleft' : combo === 'arrowleft' ? 'arrowright' : combo,
}))
