import { setTimeout as pause } from 'node:timers/promises'
import type { Variant } from '@jellybrick/dbus-next'
import { waitFor } from '../wait-for.ts'
import { offerService } from './private-bus.ts'

export type ShownNotice = Readonly<{
  id: number
  icon: string
  title: string
  body: string
  hints: Readonly<Record<string, Variant>>
}>

const NAME = 'org.freedesktop.Notifications'
const PATH = '/org/freedesktop/Notifications'

/** Provides a desktop's notices. The test plays the user. With `delayMs` the desktop answers late. */
export const startNoticeService = async (
  busAddress: string,
  capabilities = ['body', 'actions'],
  delayMs = 0,
) => {
  /** All notices that were shown, and the ids of those that the application has withdrawn. */
  const notices: ShownNotice[] = []
  const withdrawn: number[] = []
  const service = await offerService(busAddress, NAME, {
    async GetCapabilities() {
      await pause(delayMs)
      return ['as', capabilities]
    },
    async Notify(
      ...[, , icon, title, body, , hints]: [
        string,
        number,
        string,
        string,
        string,
        string[],
        ShownNotice['hints'],
      ]
    ) {
      await pause(delayMs)
      const id = notices.length + 1
      notices.push({ id, icon, title, body, hints })
      return ['u', id]
    },
    CloseNotification(id: number) {
      withdrawn.push(id)
      return ['']
    },
  })
  const tell = (member: string, id: number, reason: readonly [string, unknown]) =>
    service.signal(PATH, NAME, member, [`u${reason[0]}`, id, reason[1]])

  return {
    notices,
    withdrawn,
    waitForNotice: (text: string) =>
      waitFor(`the notice "${text}"`, () =>
        notices.find(({ title, body }) => title.includes(text) || body.includes(text)),
      ),
    /** Clicks a notice. The service reports this to every program, also for notices of others. */
    click: (id: number) => tell('ActionInvoked', id, ['s', 'default']),
    /** Closes the banner, as the desktop does after some time. */
    expire: (id: number) => tell('NotificationClosed', id, ['u', 1]),
  }
}
