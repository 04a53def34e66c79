// What the window system can do with the windows and the browser cannot. So far only X11 is supported.

export type Size = Readonly<{ width: number; height: number }>

/** A square picture, four bytes a pixel: red, green, blue, alpha. */
export type IconPicture = Readonly<{ size: number; pixels: Uint8Array }>

/** A window, which stays off the screen until `show`. */
export type NativeWindow = Readonly<{
  /** The name of the window for other programs of the desktop. */
  desktopHandle: string
  /** Shows the window on the screen, in the task bar and in front. */
  show(): Promise<void>
  leaveTaskBar(): void
  /** Keeps it above the window with this handle. */
  setParent(desktopHandle: string): void
  /** Fills what the browser has not drawn yet with a colour in the form `#rrggbb`. */
  setBackgroundColor(color: string): void
  /** Sets the least size in the screen's own pixels. Resolves when the window can be made that small. */
  setMinimumSize(size: Size): Promise<void>
  setIcon(pictures: readonly IconPicture[]): void
}>

export type NativeWindows = Readonly<{
  /** Finds the window that `open` makes the browser create. One that is not found shows at once. */
  catchWindow<Opened>(
    open: () => Promise<Opened>,
  ): Promise<Readonly<{ opened: Opened; native?: NativeWindow | undefined }>>
  close(): void
}>
