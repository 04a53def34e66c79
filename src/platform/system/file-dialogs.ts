// Shows the desktop's own dialogs for files. If they return no path, a file is saved into the downloads folder under a
// free name, and a file to open is picked through the page.

import { existsSync } from 'node:fs'
import { mkdir } from 'node:fs/promises'
import { join, parse } from 'node:path'
import { fileURLToPath } from 'node:url'
import { Variant } from '@jellybrick/dbus-next'
import type { Log } from '#shared/types/log.ts'
import type { PlatformWindow } from '../window-types.ts'
import { readDownloadsFolder } from './downloads-folder.ts'
import type { MessageBus } from './message-bus.ts'

export type FileFilter = Readonly<{ name: string; extensions: readonly string[] }>

export type SaveDialogOptions = Readonly<{
  title: string
  /** Must be a name that the system can store. */
  fileName: string
  filter?: FileFilter
}>

export type OpenDialogOptions = Readonly<{
  title: string
  confirmLabel: string
  startFolder: string
  filter: FileFilter
}>

/** The window that a dialog belongs to. */
export type DialogParent = Pick<PlatformWindow, 'desktopHandle' | 'pickFile'>

/** Asks the user for files. Both functions return a full path, or null when the user cancels. */
export type FileDialogs = Readonly<{
  /**
   * Asks where to save a file, starting in the downloads folder. If a file of this name exists, the user has agreed to
   * replace it.
   */
  chooseSavePath(options: SaveDialogOptions, parent: DialogParent): Promise<string | null>
  chooseFile(options: OpenDialogOptions, parent: DialogParent): Promise<string | null>
  downloadsFolder(): string
}>

type Answer = Readonly<{ path: string | null }>
type DialogNeeds = Readonly<{ sessionBus: MessageBus; log: Log; downloadsFolder?: () => string }>

const PORTAL = 'org.freedesktop.portal.Desktop'
const PORTAL_PATH = '/org/freedesktop/portal/desktop'
/** The desktop may have to start the dialog's program first. */
const OPENING_LIMIT_MS = 25_000
const CONFIRMED = 0

export const createFileDialogs = ({
  sessionBus,
  log,
  downloadsFolder = readDownloadsFolder,
}: DialogNeeds): FileDialogs => {
  const takeFreePath = createFreePaths()

  const ask = (member: 'OpenFile' | 'SaveFile', title: string, parent: DialogParent, options: object) =>
    askPortal(sessionBus, member, [parent.desktopHandle, title, options]).catch((error: unknown) => {
      log.info("[FileDialogs] No path from the desktop's dialog", { reason: error })
      return undefined
    })

  return {
    downloadsFolder,
    async chooseSavePath({ title, fileName, filter }, parent) {
      const folder = downloadsFolder()
      const answer = await ask('SaveFile', title, parent, {
        current_name: new Variant('s', fileName),
        current_folder: new Variant('ay', Buffer.from(`${folder}\0`)),
        ...(filter && { filters: describeFilter(filter) }),
      })
      if (answer) return answer.path
      await mkdir(folder, { recursive: true })
      return takeFreePath(folder, fileName)
    },
    async chooseFile({ title, confirmLabel, startFolder, filter }, parent) {
      const answer = await ask('OpenFile', title, parent, {
        accept_label: new Variant('s', confirmLabel),
        current_folder: new Variant('ay', Buffer.from(`${startFolder}\0`)),
        filters: describeFilter(filter),
      })
      return answer ? answer.path : parent.pickFile(filter.extensions)
    },
  }
}

/**
 * Shows the dialog of the desktop. Rejects when there is none, or the chosen place has no path: some in the network
 * have none.
 */
const askPortal = async (
  sessionBus: MessageBus,
  member: string,
  [parentHandle, title, options]: readonly [parentHandle: string, title: string, options: object],
): Promise<Answer> => {
  const sender = (await sessionBus.readOwnName()).slice(1).replaceAll('.', '_')
  const token = `vedovud_${crypto.randomUUID().replaceAll('-', '')}`
  const response = {
    interface: 'org.freedesktop.portal.Request',
    member: 'Response',
    path: `${PORTAL_PATH}/request/${sender}/${token}`,
  }
  const ownerChange = { interface: 'org.freedesktop.DBus', member: 'NameOwnerChanged' }
  const dialog = Promise.withResolvers<readonly unknown[]>()
  const closed = new AbortController()
  try {
    // Registered before the call, whose dialog may answer at once.
    await sessionBus.onSignal(response, (...answer) => dialog.resolve(answer), closed.signal)
    const handlePortalEnd = (name: unknown, _before: unknown, owner: unknown) => {
      if (name === PORTAL && owner === '') dialog.resolve([])
    }
    await sessionBus.onSignal(ownerChange, handlePortalEnd, closed.signal)
    await sessionBus.call({
      destination: PORTAL,
      path: PORTAL_PATH,
      interface: 'org.freedesktop.portal.FileChooser',
      member,
      signature: 'ssa{sv}',
      body: [
        parentHandle,
        title,
        { handle_token: new Variant('s', token), modal: new Variant('b', true), ...options },
      ],
      timeoutMs: OPENING_LIMIT_MS,
    })
    return readAnswer(await dialog.promise)
  } finally {
    closed.abort()
  }
}

const readAnswer = ([code, results]: readonly unknown[]): Answer => {
  const { uris } = (results ?? {}) as { uris?: readonly string[] }
  return { path: code === CONFIRMED && uris?.[0] ? fileURLToPath(uris[0]) : null }
}

/** Returns the filter as patterns that ignore the case, which the portal does not do by itself. */
const describeFilter = ({ name, extensions }: FileFilter): Variant => {
  const patterns = extensions.map(extension => {
    const letters = [...extension].map(letter => `[${letter.toLowerCase()}${letter.toUpperCase()}]`)
    return [0, `*.${letters.join('')}`]
  })
  return new Variant('a(sa(us))', [[name, patterns]])
}

/**
 * Creates a function that finds free paths, with " (2)" and so on before the extension. It returns each path only once,
 * as its file may not be written yet.
 */
const createFreePaths = () => {
  const given = new Set<string>()
  return (folder: string, fileName: string): string => {
    const { name, ext } = parse(fileName)
    let path = join(folder, fileName)
    for (let number = 2; given.has(path) || existsSync(path); number++)
      path = join(folder, `${name} (${number})${ext}`)
    given.add(path)
    return path
  }
}
