// The contract between the application and the runtime that draws its windows.

import type { Log } from '#shared/types/log.ts'
import type { ChildProcessEnd } from './browser/child-processes.ts'
import type { WebSession } from './browser/web-session.ts'
import type { EmbeddedPageOptions } from './embedded/embedded-page.ts'
import type { PrintDocument } from './printing/print-window.ts'
import type { PdfRenderer } from './printing/render-pdf.ts'
import type { ContentHandler, PageCallHandler, PlatformWindow, WindowOptions } from './window-types.ts'
import type { ShowMessageBox } from './windows/message-box.ts'

export type WindowRuntimeOptions = Readonly<{
  userDataFolder: string
  /** The built UI, served under its constant origin. */
  uiFolder: string
  /** Sent with every document of the UI. */
  contentSecurityPolicy: string
  schemes: Readonly<Record<string, ContentHandler>>
  calls: PageCallHandler
  embeddedPages?: EmbeddedPageOptions
  allowsDeveloperTools?: boolean
  log: Log
}>

export type WindowRuntime = Readonly<{
  /** Whether the system draws a frame with title and buttons round each window. */
  hasSystemFrame: boolean
  browserVersion: string
  webSession: WebSession
  showMessageBox: ShowMessageBox
  /** Renders a document without showing anything on the screen. The document's scripts do not run. */
  renderPdf: PdfRenderer['render']
  /** Shows the document in a window of its own, with the print preview over it. */
  print: PrintDocument
  /** Rejects with a `WindowClosedError` when the user closes the window before it is there. */
  openWindow(options: WindowOptions): Promise<PlatformWindow>
  windows(): readonly PlatformWindow[]
  /** Called when the browser has ended although nobody has asked it to. */
  onLost(listener: (reason: string) => void): () => void
  /** Called when a helper process of the windows has ended; a new one replaces it by itself. */
  onProcessEnded(listener: (end: ChildProcessEnd) => void): () => void
  /** Closes all windows and the browser, and resolves when no process is left. */
  close(): Promise<void>
}>
