import type { UserCenterInfo } from '#shared/types/session.ts'
import { openPageBridge } from './page-bridge.ts'

/** Holds each request for the signed-in user until the test answers it. */
export const holdUserInfo = () => {
  const questions: PromiseWithResolvers<UserCenterInfo | null>[] = []
  const { push } = openPageBridge({
    userCenter: {
      getInfo() {
        const question = Promise.withResolvers<UserCenterInfo | null>()
        questions.push(question)
        return question.promise
      },
    },
  })
  return {
    push,
    questions,
    /** Answers a request, also with values that no backend should send. */
    answer: (index: number, info: Readonly<{ [Name in keyof UserCenterInfo]?: unknown }>) =>
      questions[index]?.resolve(info as UserCenterInfo),
    signOut: () => push('auth', 'onLoggedOut', { reason: 'user_initiated' }),
  }
}
