/*
 * Checks that a third claim on two taken places waits, and succeeds once the first holder leaves.
 */
import { expect, test } from 'vitest'
import { waitForPlace } from './shared-machine.ts'

test('a place is taken once, and again only after it was left', async () => {
  const places = ['one', 'two'].map(name => `${crypto.randomUUID()}-${name}`)
  const [leaveFirst] = [await waitForPlace(places), await waitForPlace(places)]
  const third = waitForPlace(places).then(leave => {
    leave()
    return 'taken'
  })
  // Claiming a free place serves as the clock: it finishes while the third claim is still waiting.
  expect(await Promise.race([third, waitForPlace([crypto.randomUUID()]).then(() => 'waiting')])).toBe(
    'waiting',
  )
  leaveFirst()
  expect(await third).toBe('taken')
})
