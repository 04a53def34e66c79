import { expect, test } from 'vitest'
import { runInZone } from '#tests/support/run-in-zone.ts'

test.each([
  [':/etc/localtime', null],
  ['/usr/share/zoneinfo/localtime', null],
  ['', null],
  [':/usr/share/zoneinfo/Europe/Berlin', 'Europe/Berlin'],
  ['Asia/Tokyo', 'Asia/Tokyo'],
  ['UTC0', 'UTC0'],
])('where TZ is "%s", the browser gets %s', (given, expected) => {
  const module = new URL('time-zone.ts', import.meta.url)
  expect(runInZone(given, module, '[rules.nameZoneOfFile(), process.env.TZ]')).toEqual([null, expected])
})
