import { expect, test } from 'vitest'
import { openCalendarApi } from '#tests/support/open-calendar-api.ts'

test('a form that is sent twice books once and says so, and nobody else gets that time', async () => {
  const { api } = await openCalendarApi({ messagesPerMailbox: 0 })
  const { id } = await api.createSchedulingEventType({ name: 'Tea', minNoticeHours: 0 })
  const { links } = await api.getSchedulingLinkInfo()
  const address = links.find(link => link.eventTypeId === id)?.publicUrl ?? ''
  const [, start = ''] = (await (await fetch(address)).text()).match(/[?]start=([^"]+)/) ?? []
  const book = async (name: string) => {
    const body = new URLSearchParams({ start, name, email: `${name}@quill.example` })
    return (await fetch(address, { method: 'POST', body })).status
  }
  expect(await Promise.all([book('ada'), book('ada'), book('bea')])).toEqual([200, 200, 409])
  expect(await api.listSchedulingBookings({ eventTypeId: id })).toMatchObject([{ inviteeName: 'ada' }])
})

test('hours that overlap offer each time once, and in its place', async () => {
  const { api } = await openCalendarApi({ messagesPerMailbox: 0 })
  await api.createSchedulingEventType({ name: 'Tea', minNoticeHours: 0, startTimeIncrementMinutes: 60 })
  const [schedule] = await api.listSchedulingSchedules()
  const day = {
    enabled: true,
    windows: [
      { startTime: '10:00', endTime: '12:00' },
      { startTime: '09:00', endTime: '11:00' },
    ],
  }
  const weeklyHours = Object.fromEntries(Object.keys(schedule?.weeklyHours ?? {}).map(name => [name, day]))
  await api.updateSchedulingSchedule(schedule?.id ?? '', { weeklyHours })
  const { links } = await api.getSchedulingLinkInfo()
  const page = await (await fetch(links[0]?.publicUrl ?? '')).text()
  const times = page
    .match(/<nav>.*?<\/nav>/g)
    ?.at(-1)
    ?.match(/\d\d:\d\d(?=<)/g)
  expect(times).toEqual(['09:00', '10:00', '11:00'])
})
