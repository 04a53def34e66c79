// Lists the editing commands that have a button of their own. The editor of signatures offers some of them too.

import type { IconName } from '#renderer/core/icons.ts'
import { CommandId } from '#renderer/core/keymap/command-ids.ts'

/**
 * These four are the items that carry a `state`, so `refreshActiveState` asks the browser about
 * them at each change of the selection.
 */
type InlineKey = 'bold' | 'italic' | 'underline' | 'strike'
/**
 * The commands of these keys go through `runLineCommand`, which changes whole lines even when a
 * single word is selected.
 */
type BlockKey = 'list' | 'listOl' | 'outdent' | 'indent' | 'alignLeft' | 'alignCenter' | 'alignRight'
/**
 * A new key also needs a place in `OVERFLOW_PRIORITY`. Without one its button never moves into the
 * menu, however narrow the bar is.
 */
export type FormatKey = InlineKey | BlockKey

export type FormatItem = Readonly<{
  /**
   * It can differ from `command`: `strike` runs `strikethrough`. `exec` takes the command, the
   * overflow code takes the key.
   */
  key: FormatKey
  /** The browser's name of the command. */
  command: string
  /**
   * Also the title of the shortcut's command, where the item has a `shortcut`.
   */
  labelKey: string
  icon: IconName
  /**
   * An item without it registers no command for a key, as the three alignments show.
   */
  shortcut?: CommandId
  /** The field that tells whether the format is on at the caret. */
  state?: 'isBold' | 'isItalic' | 'isUnderline' | 'isStrike'
}>

/** All formats, in the order of the overflow menu. */
export const FORMAT_ITEMS: readonly FormatItem[] = [
  {
    key: 'bold',
    command: 'bold',
    labelKey: 'compose.bold',
    icon: 'bold',
    shortcut: CommandId.ComposeFormatBold,
    state: 'isBold',
  },
  {
    key: 'italic',
    command: 'italic',
    labelKey: 'compose.italic',
    icon: 'italic',
    shortcut: CommandId.ComposeFormatItalic,
    state: 'isItalic',
  },
  {
    key: 'underline',
    command: 'underline',
    labelKey: 'compose.underline',
    icon: 'underline',
    shortcut: CommandId.ComposeFormatUnderline,
    state: 'isUnderline',
  },
  {
    key: 'strike',
    command: 'strikethrough',
    labelKey: 'compose.strikethrough',
    icon: 'strikethrough',
    shortcut: CommandId.ComposeFormatStrikethrough,
    state: 'isStrike',
  },
  {
    key: 'list',
    command: 'insertUnorderedList',
    labelKey: 'compose.bulletList',
    icon: 'list',
    shortcut: CommandId.ComposeFormatBulletList,
  },
  {
    key: 'listOl',
    command: 'insertOrderedList',
    labelKey: 'compose.numberedList',
    icon: 'listOl',
    shortcut: CommandId.ComposeFormatNumberedList,
  },
  {
    key: 'outdent',
    command: 'outdent',
    labelKey: 'compose.outdent',
    icon: 'outdent',
    shortcut: CommandId.ComposeFormatOutdent,
  },
  {
    key: 'indent',
    command: 'indent',
    labelKey: 'compose.indent',
    icon: 'indent',
    shortcut: CommandId.ComposeFormatIndent,
  },
  { key: 'alignLeft', command: 'justifyLeft', labelKey: 'compose.alignLeft', icon: 'alignLeft' },
  { key: 'alignCenter', command: 'justifyCenter', labelKey: 'compose.alignCenter', icon: 'alignCenter' },
  { key: 'alignRight', command: 'justifyRight', labelKey: 'compose.alignRight', icon: 'alignRight' },
]

/**
 * The result keeps the order of `FORMAT_ITEMS`, not that of the arguments: asking for `underline,
 * bold` gives bold first. A key that is named twice still gives one item.
 */
export const selectFormatItems = (...keys: readonly FormatKey[]): readonly FormatItem[] =>
  FORMAT_ITEMS.filter(({ key }) => keys.includes(key))
