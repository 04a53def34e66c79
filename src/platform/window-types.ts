// The contract between the application and its windows. Nothing here tells that a browser draws them.

export type Rectangle = Readonly<{ x: number; y: number; width: number; height: number }>

/** Whether pages are told that the user prefers dark colours, or what the system says. */
export type ThemeSource = 'dark' | 'system'

export type WindowOptions = Readonly<{
  /** Path and query below the UI's own origin, such as `/index.html?window=main`. */
  page: string
  title: string
  size: Readonly<{ width: number; height: number }>
  /** The user cannot make it smaller. Holds on X11 only. */
  minimumSize?: Readonly<{ width: number; height: number }>
  /** Stays below this one, and brings it along. Holds on X11 only. */
  parent?: PlatformWindow
  /** Left out, the system places the window. */
  place?: Readonly<{ x: number; y: number }>
  maximized?: boolean
  /** Shown until the page has painted. */
  backgroundColor?: string
  themeSource?: ThemeSource
  /** Source of a function expression that receives the `PageHost` before the page's first script runs. */
  pageScript: string
  /** Asked before each load, also a reload after a crash, so that a page never starts with old values. */
  startValues: () => Readonly<Record<string, unknown>>
}>

export type EditingCommand =
  'undo' | 'redo' | 'cut' | 'copy' | 'paste' | 'pasteAndMatchStyle' | 'delete' | 'selectAll'

type Picture = Readonly<{ picture: Uint8Array; type?: string }>

/** A picture in any format that a page can show arrives as PNG. */
export type ClipboardContent = Readonly<{ text: string }> | Picture

/** A page that is wider is scaled down. The quality ends at 100. */
export type PictureOptions = Readonly<{ largestWidth: number; quality: number }>

/** A right click, or a press of the menu key, where the page has no menu of its own. */
export type MenuRequest = Readonly<{
  /** In the window's page. */
  place: Readonly<{ x: number; y: number }>
  isEditable: boolean
  hasSelectedText: boolean
  /** As it is written in the page. */
  link: string | null
  pictureAddress: string | null
  canUndo: boolean
  canRedo: boolean
  canCopy: boolean
  /** For the word below the pointer, when it is misspelled. */
  suggestions: readonly string[]
  /** One step for "undo". */
  replaceWord(suggestion: string): Promise<void>
  /** As the page has loaded it. Rejects when it is not to be had. */
  readPicture(): Promise<Picture>
}>

export type WindowEvents = {
  /** The page has loaded; again after each reload. */
  loaded: []
  loadFailed: [reason: string]
  /** The page still runs, but another one takes its place: what it is told now may be lost. */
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
  /** It stands on a screen of another size: one was unplugged, or set otherwise. */
  screenChanged: []
  focusChanged: [focused: boolean]
  menuRequested: [request: MenuRequest]
}

export type PlatformWindow = Readonly<{
  id: number
  /** How the desktop's other programs name the window, for dialogs above it. Empty when they cannot. */
  desktopHandle: string
  isClosed(): boolean
  /** On X11 a new window stays off the screen until this is called or its page has loaded. */
  show(): Promise<void>
  /** Out of sight until `show`; its page lives on. On X11 it leaves the task bar too, elsewhere it is minimised. */
  hide(): Promise<void>
  focus(): Promise<void>
  minimize(): Promise<void>
  maximize(): Promise<void>
  /** Back to the size and place before it was maximised or minimised. */
  restore(): Promise<void>
  toggleFullScreen(): Promise<void>
  isMaximized(): boolean
  /** Also while it is hidden. */
  isMinimized(): boolean
  /** The user looks at it, or types into it. */
  isFocused(): boolean
  getBounds(): Rectangle
  /** The size and place that the window has, or will have again, when neither maximised nor minimised. */
  getNormalBounds(): Rectangle
  setBounds(bounds: Partial<Rectangle>): Promise<void>
  /** As the option of this name. */
  setMinimumSize(size: Readonly<{ width: number; height: number }>): Promise<void>
  setTitle(title: string): Promise<void>
  /** As the option of this name: `#rrggbb`. */
  setBackgroundColor(color: string): Promise<void>
  setThemeSource(source: ThemeSource): Promise<void>
  /** Also when the page hangs. */
  reload(): Promise<void>
  /** What the page's script does right now, also when it hangs; nothing when it does nothing. Takes milliseconds. */
  readCallStack(): Promise<string | undefined>
  /** What the page shows, as JPEG. Rejects when it shows nothing, because its window is hidden or closes. */
  capturePage(options: PictureOptions): Promise<Uint8Array>
  /** Closes also when the page refuses. */
  close(): Promise<void>
  /** While on, a press of the window's close button is reported instead of carried out. */
  holdClose(hold: boolean): void
  /** On the text field or selection that has the focus. */
  edit(command: EditingCommand): Promise<void>
  /** Rejects when the content is not on the clipboard. */
  writeClipboard(content: ClipboardContent): Promise<void>
  /** In the browser's own dialog. Answers the file's path, or null when the user picks none. */
  pickFile(extensions: readonly string[]): Promise<string | null>
  /** Calls a global function of the page and gives its answer; undefined when there is none of that name. */
  callGlobal(name: string, ...args: readonly unknown[]): Promise<unknown>
  /** In order; a page that hangs holds up no other window. */
  push(channel: string, payload: unknown): void
  on<Name extends keyof WindowEvents>(name: Name, listener: (...args: WindowEvents[Name]) => void): () => void
}>

/** What the application does with the calls of its pages. A thrown error rejects that one call in the page. */
export type PageCallHandler = Readonly<{
  call(window: PlatformWindow, channel: string, args: readonly unknown[]): unknown
  send(window: PlatformWindow, channel: string, args: readonly unknown[]): void
}>

/** Answers a request for an address of the UI's origin or of one of our own schemes. */
export type ContentAnswer = Readonly<{
  status: number
  headers: Readonly<Record<string, string>>
  /** Streams are read no faster than the page takes them. */
  body: Uint8Array | ReadableStream<Uint8Array> | null
}>

export type ContentRequest = Readonly<{
  /** In the scheme's own form, such as `vedovud-attachment://preview/…`. */
  url: string
  method: string
  headers: Readonly<Record<string, string>>
  signal: AbortSignal
}>

export type ContentHandler = (request: ContentRequest) => Promise<ContentAnswer>
