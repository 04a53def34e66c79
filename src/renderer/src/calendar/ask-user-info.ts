// What the backend says of the signed-in user, for whoever offers something in the calendar only to some.

import { callMainPlain, listenToMain } from '#renderer/core/bridge.ts'
import type { UserScope } from '#renderer/core/user-scope.ts'
import type { UserCenterInfo } from '#shared/types/session.ts'

type Info = UserCenterInfo | null

/**
 * Answers the question. Only its first call after each sign-in goes to the backend, and `take` gets what came back: null
 * when the backend did not tell. After a start without a network it tells late, and `take` is called again.
 */
export const askUserInfoOnce = (user: UserScope, take: (info: Info) => void): (() => Promise<Info>) => {
  const asked = user.state((): { answer: Promise<Info> | null } => ({ answer: null }))

  const ask = async (): Promise<Info> => {
    const isLatest = user.fenceLatest('info')
    const answer = await callMainPlain(main => main.userCenter?.getInfo())
    const info = answer.success ? answer.data : null
    if (isLatest()) take(info)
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
