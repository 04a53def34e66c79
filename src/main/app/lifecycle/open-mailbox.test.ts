import { expect, test } from 'vitest'
import type { Session } from '#main/session/auth-context.ts'
import { openMailboxForSession } from './open-mailbox.ts'
import { signOutEverywhere, UserSwitchQueue } from './user-switch-queue.ts'

const sessionOf = (email: string): Session => ({
  sessionId: 's',
  dorovId: '',
  email,
  userName: '',
  loginAt: 0,
  gkVedovudSignatureInject: false,
  gkAiInboxScheduleSend: false,
  gkLiveRoom: false,
})

const fail = () => {
  throw new Error('this one fails')
}

test('all steps of an opening start at once, and those that follow a slow one only if the user is still signed in', async () => {
  const done: string[] = []
  const note = (name: string) => ({ name, run: () => void done.push(name) })
  const open = async (email: string, isStillSignedIn: boolean) => {
    const opened = Promise.withResolvers<void>()
    openMailboxForSession({
      session: sessionOf(email),
      isStillSignedIn: () => isStillSignedIn,
      mailbox: [
        { name: 'broken', run: fail, followedBy: [note('never')] },
        { name: 'database', run: () => opened.promise, followedBy: [note('calendar')] },
        note('badge'),
      ],
      account: [note('profile')],
    })
    const atOnce = done.splice(0)
    opened.resolve()
    await new Promise(setImmediate)
    return [atOnce, done.splice(0)]
  }
  expect(await open('mara@mailmoor.example', true)).toEqual([['badge', 'profile'], ['calendar']])
  expect(await open('mara@mailmoor.example', false)).toEqual([['badge', 'profile'], []])
  expect(await open('', true)).toEqual([['profile'], []])
})

test('a sign-out tries every step, and closes one thing after the other', async () => {
  const done: string[] = []
  const note = (name: string) => ({ name, run: () => void done.push(name) })
  const closed = signOutEverywhere({
    userId: undefined,
    atOnce: [{ name: 'broken', run: fail }, note('windows')],
    inTurn: [
      { name: 'slow', run: () => new Promise(resolve => setTimeout(resolve, 10)).then(fail) },
      note('web session'),
    ],
  })
  expect(done).toEqual(['windows'])
  await closed
  expect(done).toEqual(['windows', 'web session'])
})

test('a user who signs in while others are still signing out waits until everything of theirs is closed', async () => {
  const done: string[] = []
  const note = (name: string) => ({ name, run: () => void done.push(name) })
  const turns = new UserSwitchQueue()
  const signOut = (userId: string) => {
    const closing = Promise.withResolvers<void>()
    turns.close({
      userId,
      atOnce: [note(`${userId} leaves`)],
      inTurn: [{ name: 'mailbox', run: () => closing.promise }, note(`${userId} closed`)],
    })
    return closing.resolve
  }
  const signIn = (email: string, isStillSignedIn: boolean) =>
    turns.open({
      session: sessionOf(email),
      isStillSignedIn: () => isStillSignedIn,
      mailbox: [note(`${email} opens`)],
      account: [],
    })

  const closeMara = signOut('mara')
  const gone = signIn('otto', false)
  signOut('otto')()
  const opened = signIn('ada', true)
  await new Promise(setImmediate)
  expect(done.splice(0)).toEqual(['mara leaves', 'otto leaves'])
  closeMara()
  await Promise.all([gone, opened])
  expect(done).toEqual(['mara closed', 'otto closed', 'ada opens'])
})
