// Asks the backend what it knows about the signed-in user. The gates of the calendar's optional features use it.

import { callMainPlain, listenToMain } from '#renderer/core/bridge.ts'
import type { UserScope } from '#renderer/core/user-scope.ts'
import type { UserCenterInfo } from '#shared/types/session.ts'

type Info = UserCenterInfo | null

/**
 * Returns a function that asks the backend once after each sign-in and then repeats the same answer. `onInfo` receives
 * the answer, or null when the backend gave none. After a start without a network the answer can still arrive late;
 * `onInfo` is then called again.
 */
export const askUserInfoOnce = (user: UserScope, onInfo: (info: Info) => void): (() => Promise<Info>) => {
  const asked = user.state((): { answer: Promise<Info> | null } => ({ answer: null }))

  const ask = async (): Promise<Info> => {
    const isLatest = user.fenceLatest('info')
    const answer = await callMainPlain(main => main.userCenter?.getInfo())
    const info = answer.success ? answer.data : null
    if (isLatest()) onInfo(info)
    return info
  }
  listenToMain(main =>
    main.userCenter?.onInfoArrived(() => {
      if (asked.answer) asked.answer = ask()
    }),
  )

  return () => {
    asked.answer ??= ask()
    return asked.answer
  }
}
