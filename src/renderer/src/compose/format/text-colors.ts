// The colours that the user can give to text. They are sent with the text, so they fit the white paper of other mail
// programs.

import type { IconName } from '#renderer/core/icons.ts'

export type ColorKind = Readonly<{
  icon: IconName
  /** The editing command that sets the colour. */
  command: 'foreColor' | 'hiliteColor'
  /** The value that removes the colour again. */
  none: string
  /** The colours by the key of their names below `compose.colors`. */
  colors: Readonly<Record<string, string>>
}>

export const TEXT_COLOR: ColorKind = {
  icon: 'textColor',
  command: 'foreColor',
  none: 'inherit',
  colors: {
    black: '#17151b',
    gray: '#6a6672',
    red: '#bf2233',
    orange: '#a8500b',
    green: '#25753b',
    blue: '#1e5fb8',
    purple: '#7439a6',
    pink: '#b3276f',
  },
}

export const HIGHLIGHT_COLOR: ColorKind = {
  icon: 'highlight',
  command: 'hiliteColor',
  none: 'transparent',
  colors: {
    yellow: '#fff3a3',
    orange: '#ffdfb8',
    green: '#cfeecb',
    blue: '#cde6ff',
    purple: '#e6d8fb',
    pink: '#ffd6e6',
    gray: '#e4e2e8',
  },
}
