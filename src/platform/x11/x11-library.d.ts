// The part of the `x11` package that we use. It brings no types.

declare module 'x11' {
  // The reply may return a value because a callback returns true to mark its error as handled, as
  // `readWords` does.
  type Reply<Value> = (error: Error | null | undefined, value: Value) => unknown

  export type XEvent = Readonly<{ name: string; wid: number; atom?: number; overrideRedirect?: boolean }>

  export type XClient = {
    screenNum: string | number
    on(name: 'event', listener: (event: XEvent) => void): void
    on(name: 'error', listener: (error: Error) => void): void
    terminate(): void
    InternAtom(onlyIfExists: boolean, name: string, reply: Reply<number>): void
    /**
     * `offset` and `words` count units of four bytes: asking for 18 words yields at most 72 bytes.
     * A shorter property yields fewer, so callers must not rely on the length.
     */
    GetProperty(
      remove: 0,
      window: number,
      name: number,
      type: number,
      offset: number,
      words: number,
      reply: Reply<Readonly<{ data: Buffer }>>,
    ): void
    ChangeProperty(mode: 0, window: number, name: number, type: number, bits: 32, data: Buffer): void
    /**
     * `eventMask` replaces what this client selected on the window before. So `watchForWindow`
     * passes 0 to drop its remaining candidates, while the window it found has already left that
     * set and keeps its events.
     */
    ChangeWindowAttributes(window: number, values: { eventMask?: number; backgroundPixel?: number }): void
    MapWindow(window: number): void
    UnmapWindow(window: number): void
    GetImage(
      format: 2,
      drawable: number,
      x: number,
      y: number,
      width: number,
      height: number,
      planes: number,
      reply: Reply<Readonly<{ data: Buffer }>>,
    ): void
    SendClientMessage(to: number, about: number, type: number, bits: 32, data: readonly number[]): void
  }

  export type XDisplay = Readonly<{ client: XClient; screen: readonly Readonly<{ root: number }>[] }>

  const x11: {
    createClient(options: { shm: false; display?: string }, reply: Reply<XDisplay>): XClient
    eventMask: Readonly<Record<'StructureNotify' | 'SubstructureNotify' | 'PropertyChange', number>>
  }
  export default x11
}
