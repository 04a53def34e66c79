import type { AccentId } from '#shared/config/accents.ts'
import type { ThemeChoice } from '#shared/types/user-config.ts'
import type { AttachmentPreviewInit, EmailDetailInit } from '#shared/types/window-start.ts'
import type { BridgeNamespaces, ReadyValues } from './tables.ts'

/** What a page knows before its first script runs. The main process gives it anew for every load. */
export type StartValues = Readonly<{
  /** As Node names it: `win32`, `darwin`, `linux` … */
  platform: string
  /** Whether the system draws title and buttons round the window; the UI draws its own where it does not. */
  hasSystemFrame: boolean
  /** What the user has chosen, so that the first thing that is painted has these colours. */
  theme: ThemeChoice
  accent: AccentId
  readyValues: ReadyValues
  /** Only for a window that previews attachments. */
  attachmentPreviewInit: AttachmentPreviewInit | null
  /** Only for a window that shows one e-mail. */
  emailDetailInit: EmailDetailInit | null
}>

/** The one object through which the UI reaches the main process. */
export type VedovudBridge = BridgeNamespaces &
  Omit<StartValues, 'readyValues'> &
  Readonly<{ app: QuitDraftFlush }>

type QuitDraftFlush = Readonly<{
  /**
   * Has the function run before the application ends, which then waits for it. It answers "draft" when a message could
   * not be stored, and "send" when one would stay behind that the user has sent. The last ones do not run before it is
   * certain that the application ends. The answer here tells how to take it back.
   */
  registerQuitDraftFlush(flush: () => unknown, order?: 'last'): () => void
}>

/** Its name on the global scope of a page. */
export const BRIDGE_GLOBAL = 'vedovudBridge'
