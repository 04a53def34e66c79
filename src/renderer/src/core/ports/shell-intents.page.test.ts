/*
 * Follows intents through the bus, from waiting without a consumer to delivery in the order of
 * posting.
 */
import { expect, test } from 'vitest'
import { createShellIntentBus, type ShellIntent } from './shell-intents.ts'

const intent = (target: ShellIntent['target'], number: number): ShellIntent => ({
  kind: `${target}.something`,
  target,
  payload: { number },
})

test('an intent waits for a consumer, and goes to the one that was registered last', () => {
  const bus = createShellIntentBus()
  const taken: string[] = []
  const taker = (name: string) => (given: ShellIntent) => void taken.push(`${name} ${given.payload.number}`)

  bus.post(intent('calendar', 1))
  // No consumer registers for mail, so this one stays waiting and is missing from `taken`.
  bus.post(intent('mail', 2))
  bus.post(intent('calendar', 3))
  const removeFirst = bus.register('calendar', taker('first'))
  bus.register('calendar', taker('second'))
  // Removing a consumer that has been replaced must leave its successor registered.
  removeFirst()
  bus.post(intent('calendar', 4))
  expect(taken).toEqual(['first 1', 'first 3', 'second 4'])
})
