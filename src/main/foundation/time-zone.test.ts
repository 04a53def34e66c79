/*
 * Checks what is left in `TZ` after a value that may not be a zone name. `SST11` means 11 hours
 * west, which the IANA names also write with a plus: `Etc/GMT+11`.
 */
import { expect, test } from 'vitest'
import { runInZone } from '#tests/support/run-in-zone.ts'

test.each([
  [':/etc/localtime', null],
  ['/usr/share/zoneinfo/localtime', null],
  ['', null],
  ['CET-1CEST,M3.5.0,M10.5.0/3', null],
  [':/usr/share/zoneinfo/Europe/Berlin', 'Europe/Berlin'],
  ['posix/Europe/Berlin', 'Europe/Berlin'],
  ['Asia/Tokyo', 'Asia/Tokyo'],
  ['EST5EDT', 'EST5EDT'],
  // Hardly any machine is in these zones.
  ['SST11', 'Etc/GMT+11'],
  ['XYZ-12', 'Etc/GMT-12'],
])('if TZ is "%s", the browser gets %s', (given, expected) => {
  const module = new URL('time-zone.ts', import.meta.url)
  // The first null stands for the function's own result, as it returns nothing.
  expect(runInZone(given, module, '[rules.replaceUnnamedZone(), process.env.TZ]')).toEqual([null, expected])
})
