import { pathToFileURL } from 'node:url'
import { Variant } from '@jellybrick/dbus-next'
import { offerService } from './private-bus.ts'

type FileDialog = Readonly<{
  member: 'OpenFile' | 'SaveFile'
  parentHandle: string
  title: string
  options: Readonly<Record<string, Variant>>
  /** Confirms the dialog. A URL stands for a place without a path. */
  confirm(chosen: string | URL): void
  /** Cancels the dialog. The codes are those of the button "Cancel" and of Escape. */
  cancel(code?: 1 | 2): void
}>

/** Provides a desktop's file dialogs, and returns them in the order in which they open. The test plays the user. */
export const startFilePortal = async (busAddress: string): Promise<readonly FileDialog[]> => {
  const dialogs: FileDialog[] = []
  const open =
    (member: FileDialog['member']) =>
    (parentHandle: string, title: string, options: FileDialog['options'], caller: string) => {
      const sender = caller.slice(1).replace('.', '_')
      const path = `/org/freedesktop/portal/desktop/request/${sender}/${options.handle_token?.value}`
      const respond = (code: number, results = {}) =>
        portal.signal(path, 'org.freedesktop.portal.Request', 'Response', ['ua{sv}', code, results])
      dialogs.push({
        member,
        parentHandle,
        title,
        options,
        confirm(chosen) {
          const { href } = typeof chosen === 'string' ? pathToFileURL(chosen) : chosen
          respond(0, { uris: new Variant('as', [href]) })
        },
        cancel: (code = 1) => respond(code),
      })
      return ['o', path] as const
    }
  const methods = { OpenFile: open('OpenFile'), SaveFile: open('SaveFile') }
  const portal = await offerService(busAddress, 'org.freedesktop.portal.Desktop', methods)
  return dialogs
}
