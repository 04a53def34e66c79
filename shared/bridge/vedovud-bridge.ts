import type { AccentId } from '#shared/config/accents.ts'
import type { ThemeChoice } from '#shared/types/user-config.ts'
import type { AttachmentPreviewInit, EmailDetailInit } from '#shared/types/window-start.ts'
import type { BridgeNamespaces, ReadyValues } from './tables.ts'

/**
 * What a page knows before its first script runs. The main process sets these values again for every load.
 */
export type StartValues = Readonly<{
  /** The system as Node names it: `win32`, `darwin`, `linux` … */
  platform: string
  /** Whether the system draws title and buttons around the window. Otherwise the UI draws its own. */
  hasSystemFrame: boolean
  /** The user's choice, so that the first paint has these colours. */
  theme: ThemeChoice
  accent: AccentId
  readyValues: ReadyValues
  /** Set only in a window that previews attachments. */
  attachmentPreviewInit: AttachmentPreviewInit | null
  /** Set only in a window that shows one e-mail. */
  emailDetailInit: EmailDetailInit | null
}>

/** The one object through which the UI reaches the main process. */
export type VedovudBridge = BridgeNamespaces &
  Omit<StartValues, 'readyValues'> &
  Readonly<{ app: QuitDraftFlush }>

type QuitDraftFlush = Readonly<{
  /**
   * Registers a function that runs before the application ends, which waits for it. It answers "draft" when
   * a message could not be stored, and "send" when a message that the user has sent would stay behind.
   * Functions with the order "last" run only once it is certain that the application ends. Returns a
   * function that takes the registration back.
   */
  registerQuitDraftFlush(flush: () => unknown, order?: 'last'): () => void
}>

/** Name of the bridge on the global scope of a page. */
export const BRIDGE_GLOBAL = 'vedovudBridge'
