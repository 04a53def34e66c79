// The contract between the application and its windows. Nothing here reveals that a browser draws them.

export type Rectangle = Readonly<{ x: number; y: number; width: number; height: number }>

/** Whether pages see a preference for dark colours, or the preference of the system. */
export type ThemeSource = 'dark' | 'system'

export type WindowOptions = Readonly<{
  /** Path and query below the UI's own origin, such as `/index.html?window=main`. */
  page: string
  title: string
  size: Readonly<{ width: number; height: number }>
  /** The user cannot make the window smaller. Works on X11 only. */
  minimumSize?: Readonly<{ width: number; height: number }>
  /** The window below this one, which it brings along. Works on X11 only. */
  parent?: PlatformWindow
  /** Where the window opens. By default the system decides. */
  place?: Readonly<{ x: number; y: number }>
  maximized?: boolean
  /** Shown until the page has painted. */
  backgroundColor?: string
  themeSource?: ThemeSource
  /** Source of a function expression that receives the `PageHost` before the page's first script runs. */
  pageScript: string
  /** Called before each load, also a reload after a crash, so that a page never starts with old values. */
  startValues: () => Readonly<Record<string, unknown>>
}>

export type EditingCommand =
  'undo' | 'redo' | 'cut' | 'copy' | 'paste' | 'pasteAndMatchStyle' | 'delete' | 'selectAll'

type Picture = Readonly<{ picture: Uint8Array; type?: string }>

/** Text or a picture for the clipboard. A picture in any format that a page can show is written as PNG. */
export type ClipboardContent = Readonly<{ text: string }> | Picture

/** How to take a picture of a page. A wider page is scaled down. The highest quality is 100. */
export type PictureOptions = Readonly<{ largestWidth: number; quality: number }>

/** A right click, or a press of the menu key, where the page has no menu of its own. */
export type MenuRequest = Readonly<{
  /** The place in the window's page. */
  place: Readonly<{ x: number; y: number }>
  isEditable: boolean
  hasSelectedText: boolean
  /** The address of the link as it is written in the page. */
  link: string | null
  pictureAddress: string | null
  canUndo: boolean
  canRedo: boolean
  canCopy: boolean
  /** Suggestions for the word below the pointer, if it is misspelled. */
  suggestions: readonly string[]
  /** Replaces the word, as one step for "undo". */
  replaceWord(suggestion: string): Promise<void>
  /** Reads the picture as the page has loaded it. Rejects when that is not possible. */
  readPicture(): Promise<Picture>
}>

export type WindowEvents = {
  /** The page has loaded; again after each reload. */
  loaded: []
  loadFailed: [reason: string]
  /** The page still runs, but another one replaces it: what is sent to it now may be lost. */
  reloading: []
  /** The page's process is gone. The window stays and can be reloaded. */
  crashed: [reason: string, exitCode: number]
  /** The page has given no answer for 15 seconds. A press of the close button still arrives. */
  unresponsive: []
  responsive: []
  /** The user asked to close. Emitted only while `holdClose` is on; the window stays until `close()` is called. */
  closeRequested: []
  closed: []
  /** The page wanted a new window for this address. It gets none. */
  windowRequested: [address: string]
  maximizeChanged: [maximized: boolean]
  minimizeChanged: [minimized: boolean]
  boundsChanged: [bounds: Rectangle]
  /** The window is on a screen of another size: one was unplugged, or its settings have changed. */
  screenChanged: []
  focusChanged: [focused: boolean]
  menuRequested: [request: MenuRequest]
}

export type PlatformWindow = Readonly<{
  id: number
  /** The name of the window for other programs of the desktop, for dialogs above it. Empty when there is none. */
  desktopHandle: string
  isClosed(): boolean
  /** On X11 a new window stays off the screen until this is called or its page has loaded. */
  show(): Promise<void>
  /**
   * Hides the window until `show`; its page lives on. On X11 it also leaves the task bar, elsewhere it is minimised.
   */
  hide(): Promise<void>
  focus(): Promise<void>
  minimize(): Promise<void>
  maximize(): Promise<void>
  /** Restores the size and place from before the window was maximised or minimised. */
  restore(): Promise<void>
  toggleFullScreen(): Promise<void>
  isMaximized(): boolean
  /** Whether the window is minimised, also while it is hidden. */
  isMinimized(): boolean
  /** Whether the user is using the window. */
  isFocused(): boolean
  getBounds(): Rectangle
  /** The size and place that the window has, or will have again, when neither maximised nor minimised. */
  getNormalBounds(): Rectangle
  setBounds(bounds: Partial<Rectangle>): Promise<void>
  /** Changes the option of this name. */
  setMinimumSize(size: Readonly<{ width: number; height: number }>): Promise<void>
  setTitle(title: string): Promise<void>
  /** Changes the option of this name, in the form `#rrggbb`. */
  setBackgroundColor(color: string): Promise<void>
  setThemeSource(source: ThemeSource): Promise<void>
  /** Loads the page again, also when it hangs. */
  reload(): Promise<void>
  /** Returns what the page's script is doing, also when it hangs; undefined when it is idle. Takes milliseconds. */
  readCallStack(): Promise<string | undefined>
  /**
   * Takes a picture of the page, as JPEG. Rejects when the page shows nothing, because its window is hidden or closing.
   */
  capturePage(options: PictureOptions): Promise<Uint8Array>
  /** Closes the window even if the page objects. */
  close(): Promise<void>
  /** While on, a press of the window's close button is reported instead of carried out. */
  holdClose(hold: boolean): void
  /** Runs the command on the text field or selection that has the focus. */
  edit(command: EditingCommand): Promise<void>
  /** Rejects when the content is not on the clipboard. */
  writeClipboard(content: ClipboardContent): Promise<void>
  /** Lets the user pick a file in the browser's own dialog. Returns its path, or null when none is picked. */
  pickFile(extensions: readonly string[]): Promise<string | null>
  /** Calls a global function of the page and returns its result; undefined if there is no such function. */
  callGlobal(name: string, ...args: readonly unknown[]): Promise<unknown>
  /** Sends messages in order. A page that hangs holds up no other window. */
  push(channel: string, payload: unknown): void
  on<Name extends keyof WindowEvents>(name: Name, listener: (...args: WindowEvents[Name]) => void): () => void
}>

/** Handles the calls of the application's pages. A thrown error rejects that one call in the page. */
export type PageCallHandler = Readonly<{
  call(window: PlatformWindow, channel: string, args: readonly unknown[]): unknown
  send(window: PlatformWindow, channel: string, args: readonly unknown[]): void
}>

/** The answer to a request for an address of the UI's origin or of one of our own schemes. */
export type ContentAnswer = Readonly<{
  status: number
  headers: Readonly<Record<string, string>>
  /** Streams are read no faster than the page takes them. */
  body: Uint8Array | ReadableStream<Uint8Array> | null
}>

export type ContentRequest = Readonly<{
  /** The address in the scheme's own form, such as `vedovud-attachment://preview/…`. */
  url: string
  method: string
  headers: Readonly<Record<string, string>>
  signal: AbortSignal
}>

export type ContentHandler = (request: ContentRequest) => Promise<ContentAnswer>
