// Connects to the X server on which the browser draws. Any client may change any window there.

import { EventEmitter } from 'node:events'
import x11, { type XClient, type XDisplay, type XEvent } from 'x11'
import type { Log } from '#shared/types/log.ts'

const ATOM_NAMES = [
  'CARDINAL',
  'WINDOW',
  'WM_NORMAL_HINTS',
  'WM_SIZE_HINTS',
  'WM_TRANSIENT_FOR',
  '_NET_ACTIVE_WINDOW',
  '_NET_WM_ICON',
  '_NET_WM_PID',
  '_NET_WM_STATE',
  '_NET_WM_STATE_SKIP_PAGER',
  '_NET_WM_STATE_SKIP_TASKBAR',
] as const

export type AtomName = (typeof ATOM_NAMES)[number]

export type X11Connection = Readonly<{
  client: XClient
  root: number
  atoms: Readonly<Record<AtomName, number>>
  onEvent(listener: (event: XEvent) => void): () => void
  /** Reads the first words of a property. Empty when the property or the window is missing. */
  readWords(window: number, property: AtomName, count: number): Promise<number[]>
  writeWords(window: number, property: AtomName, type: AtomName, words: ArrayLike<number>): void
  tellWindowManager(window: number, message: AtomName, words: readonly number[]): void
}>

const ANY_TYPE = 0

/** Connects. Rejects when there is no X server, or when it refuses us. */
export const connectX11 = async (log: Log): Promise<X11Connection> => {
  const { client, screen } = await new Promise<XDisplay>((resolve, reject) => {
    x11
      .createClient({ shm: false }, (error, display) => (error ? reject(error) : resolve(display)))
      // Most errors are about a window that has closed meanwhile.
      .on('error', error => log.debug('[X11] request failed', { reason: error.message }))
  })
  const events = new EventEmitter<{ event: [XEvent] }>().setMaxListeners(0)
  client.on('event', event => events.emit('event', event))
  const root = screen[Number(client.screenNum)]?.root
  if (root === undefined) throw new Error('The X server has no such screen')
  const atoms = await internAtoms(client)

  return {
    client,
    root,
    atoms,
    onEvent(listener) {
      events.on('event', listener)
      return () => void events.off('event', listener)
    },
    readWords: (window, property, count) =>
      new Promise(resolve => {
        client.GetProperty(0, window, atoms[property], ANY_TYPE, 0, count, (error, value) => {
          resolve(error ? [] : toWords(value.data))
          // Tells the library that the error is handled.
          return true
        })
      }),
    writeWords(window, property, type, words) {
      const bytes = Buffer.from(Uint32Array.from(words).buffer)
      client.ChangeProperty(0, window, atoms[property], atoms[type], 32, bytes)
    },
    tellWindowManager: (window, message, words) =>
      client.SendClientMessage(root, window, atoms[message], 32, words),
  }
}

const internAtoms = async (client: XClient): Promise<Record<AtomName, number>> => {
  const intern = (name: AtomName) =>
    new Promise<[AtomName, number]>((resolve, reject) => {
      client.InternAtom(false, name, (error, atom) => (error ? reject(error) : resolve([name, atom])))
    })
  return Object.fromEntries(await Promise.all(ATOM_NAMES.map(intern))) as Record<AtomName, number>
}

const toWords = (bytes: Buffer): number[] =>
  Array.from({ length: bytes.length >> 2 }, (_, index) => bytes.readUInt32LE(index * 4))
