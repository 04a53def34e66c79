import { expect, test } from 'vitest'
import { _coalesceCount } from './coalesced-count.ts'

test('requests during a scan share one later scan, also when the first fails', async () => {
  const state = { countRuns: new Map() }
  const scans: PromiseWithResolvers<number>[] = []
  const ask = (key = 'inbox') =>
    _coalesceCount(state, key, () => {
      const scan = Promise.withResolvers<number>()
      scans.push(scan)
      return scan.promise
    })

  const first = ask()
  const burst = Array.from({ length: 10 }, () => ask())
  expect(scans).toHaveLength(1)
  scans[0]?.reject(new Error('busy'))
  await expect(first).rejects.toThrow('busy')

  const late = ask()
  expect(scans).toHaveLength(2)
  scans[1]?.resolve(7)
  expect(await Promise.all(burst)).toEqual(Array(10).fill(7))
  scans[2]?.resolve(8)
  expect(await late).toBe(8)
  expect(state.countRuns.size).toBe(0)
})
