// What the browser cannot do with its windows, and the window system can. So far only X11 is spoken.

export type Size = Readonly<{ width: number; height: number }>

/** A square picture, four bytes a pixel: red, green, blue, alpha. */
export type IconPicture = Readonly<{ size: number; pixels: Uint8Array }>

/** It stays off the screen until `show`. */
export type NativeWindow = Readonly<{
  /** How the desktop's other programs name it. */
  desktopHandle: string
  /** Brings it to the screen, into the task bar and to the front. */
  show(): Promise<void>
  leaveTaskBar(): void
  /** Keeps it above the window with this handle. */
  setParent(desktopHandle: string): void
  /** `#rrggbb`: fills what the browser has not drawn yet. */
  setBackgroundColor(color: string): void
  /** In the screen's own pixels. Settles when a smaller size can be asked for. */
  setMinimumSize(size: Size): Promise<void>
  setIcon(pictures: readonly IconPicture[]): void
}>

export type NativeWindows = Readonly<{
  /** Takes hold of the window that `open` makes the browser create. One that is not found shows at once. */
  catchWindow<Opened>(
    open: () => Promise<Opened>,
  ): Promise<Readonly<{ opened: Opened; native?: NativeWindow | undefined }>>
  close(): void
}>
