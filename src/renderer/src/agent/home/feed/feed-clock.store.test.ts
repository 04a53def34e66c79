/*
 * Checks when the clock of the list advances and what the list shows at chosen times. Most tests
 * let the time run with `wait`, so that the clock's own check, every 5 seconds, has to notice the
 * change. The last one sets `nowTick` directly and reads badges, ended meetings and the length of
 * the list for that moment.
 */
import { expect, test, vi } from 'vitest'
import { watch } from 'vue'
import { exampleTodo } from '#tests/support/example-todo.ts'
import { openHeldHome } from '#tests/support/store/held-home.ts'

const meeting = (startTime: string, fields: Parameters<typeof exampleTodo>[0] = {}) =>
  exampleTodo({ id: startTime, kind: 'calendar', category: 'upcoming', startTime, ...fields })

test('the clock stops without a meeting, advances every minute before one, and pauses while the home is hidden', async () => {
  const { home, takeCalls, wait } = openHeldHome({ now: '2026-03-11T12:00:30Z' })
  // These to-dos are a minute apart, but the clock compares them by day, so passing minutes change
  // nothing.
  const mail = Array.from({ length: 500 }, (_, index) =>
    exampleTodo({ id: `${index}`, updatedAt: new Date(Date.now() - index * 60_000).toISOString() }),
  )
  home.shell.setTodos(mail)
  await home.init()
  let changes = 0
  watch(
    () => home.todoSections,
    () => changes++,
    { flush: 'sync' },
  )
  await wait(300)
  expect(changes).toBe(0)

  home.shell.setTodos([...mail, meeting('2026-03-11T13:00:00Z')])
  changes = 0
  await wait(300)
  // The minute changes just after second 30, and the checks at 12:05:35, 12:06:35 and so on until
  // 12:09:35 notice it.
  expect(changes).toBe(5)

  home.pause()
  takeCalls()
  await wait(60)
  expect([changes, takeCalls(), vi.getTimerCount()]).toEqual([5, [], 0])
})

test('the countdown of a stored meeting continues while the server does not answer', async () => {
  const { home, wait } = openHeldHome({ now: '2026-03-11T12:00:00Z', answers: { homeIdentity: undefined } })
  const known = meeting('2026-03-11T12:10:00Z')
  home.shell.setTodos([known])
  await home.init()
  await wait(300)
  expect(home.upcomingBadge(known)?.label).toBe('in 5 min')
})

test('a new day shows its own to-dos, and loads the calendar again', async () => {
  const { home, takeCalls, wait } = openHeldHome({
    now: '2026-03-13T23:59:00',
    zone: 'America/New_York',
  })
  home.shell.setTodos([
    exampleTodo({ id: 'Thursday', updatedAt: '2026-03-12T00:10:00-04:00' }),
    exampleTodo({ id: 'Friday', updatedAt: '2026-03-13T00:10:00-04:00' }),
  ])
  await home.init()
  const shown = () => home.todoSections.flatMap(({ todos }) => todos.map(({ id }) => id))
  expect(shown()).toEqual(['Friday', 'Thursday'])
  takeCalls()
  // It is now Saturday, ten seconds past midnight.
  await wait(70)
  expect(shown()).toEqual(['Friday'])
  expect(takeCalls()).toEqual(['listEventsCached'])
  // During the weekend and on Monday, to-dos from Friday still show.
  await wait(2 * 86_400)
  expect(shown()).toEqual(['Friday'])
  // From Monday to Tuesday, when Friday's to-dos have had their time.
  await wait(86_400)
  expect(shown()).toEqual([])
})

test.each(['America/New_York', 'Asia/Tokyo'])('in %s meetings have the right badge and end in time', zone => {
  const { home } = openHeldHome({ now: '2026-03-11T12:00:00', zone })
  // A time without an offset is read in the zone of the test, so the meeting is at 14:00 local
  // time in both.
  const at = (clock: string) => new Date(`2026-03-11T${clock}`).toISOString()
  const timed = meeting(at('14:00'))
  // The same day in two notations. Read as a moment, the second would begin on the evening of 10
  // March in New York.
  const days = [
    meeting('2026-03-11', { isAllDay: true }),
    meeting('2026-03-11T00:00:00.000Z', { isAllDay: true, endTime: '2026-03-12T00:00:00.000Z' }),
  ]
  home.shell.setTodos([timed, ...days])
  const look = (time: string) => {
    home.nowTick = new Date(time).getTime()
    const listed = home.todoSections.flatMap(({ todos }) => todos)
    const ended = [timed, ...days].map(todo => (home.upcomingEnded(todo) ? 'ended' : 'ahead'))
    return [home.upcomingBadge(timed)?.label, ended.join(' '), listed.length]
  }
  expect(look('2026-03-08T14:00:00')).toEqual([undefined, 'ahead ahead ahead', 3])
  expect(look('2026-03-11T12:29:31')).toEqual(['in 1 h 30 min', 'ahead ahead ahead', 3])
  // With 29 seconds left, the badge still says one minute, not zero.
  expect(look('2026-03-11T13:59:31')).toEqual(['in 1 min', 'ahead ahead ahead', 3])
  expect(look('2026-03-11T14:00:00')).toEqual(['Now', 'ahead ahead ahead', 3])
  // An ended meeting does not leave the list at once. This one is still there at 15:00 and gone by
  // the end of the day, and the all-day ones stay for a while after midnight.
  expect(look('2026-03-11T15:00:00')).toEqual([undefined, 'ended ahead ahead', 3])
  expect(look('2026-03-11T23:59:59')).toEqual([undefined, 'ended ahead ahead', 2])
  expect(look('2026-03-12T00:00:00')).toEqual([undefined, 'ended ended ended', 2])
  expect(look('2026-03-12T00:30:00')).toEqual([undefined, 'ended ended ended', 0])
  expect(days.map(home.upcomingTimeLabel)).toEqual(['All day', 'All day'])
})
