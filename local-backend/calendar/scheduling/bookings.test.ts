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
