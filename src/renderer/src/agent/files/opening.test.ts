/*
 * Checks how a name decides the type of a file, how a reference finds its roster entry, and how an
 * attempt to open a file ends. The helpers are called directly with small literal data, and only
 * the last test needs fake timers, for the time limit.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { isTextType, previewType } from './file-kind.ts'
import { isStale, newOpenAttempt, stillOwnsSurface, withOpenTimeout } from './open-attempt.ts'
import { findRosterFile } from './roster.ts'

test.for([
  ['Offer.PDF', 'pdf'],
  ['out/a.tar.gz', 'binary'],
  ['party.qorcalendar', 'qorcal'],
  ['deck.pptx', 'binary'],
  ['letter.docx', 'docx'],
  ['v1.2/README', 'text'],
  ['.env', 'text'],
  ['.json', 'json'],
  ['notes.xyz', 'text'],
] as const)('%s is shown as %s', ([name, type]) => {
  expect(previewType(name)).toBe(type)
  expect(isTextType(type)).toBe(!['pdf', 'binary', 'docx'].includes(type))
})

test('a file is found by its path, even beside another one with the same name', () => {
  const roster = [
    { name: 'a.csv', path: 'in/a.csv' },
    { name: 'a.csv', path: 'a.csv' },
    { name: 'a.csv', path: 'out/a.csv' },
    { name: 'out/b.csv', path: 'b' },
  ]
  const find = (name: string, path?: string) => findRosterFile(roster, { name, path })?.path
  expect([find('a.csv', 'out/a.csv'), find('b.csv', 'out/b.csv')]).toEqual(['out/a.csv', 'b'])
  // Both a.csv and out/a.csv end this absolute path, so the longer one must win.
  expect(find('a.csv', '/workspace/out/a.csv')).toBe('out/a.csv')
  // A path that matches nothing falls back to the name, and the first entry with that name wins.
  expect([find('a.csv', 'moved/a.csv'), find('a.csv'), find('c.csv')]).toEqual([
    'in/a.csv',
    'in/a.csv',
    undefined,
  ])
})

test('opening a file has a time limit, and never replaces a file that was opened since', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const work = Promise.withResolvers<string>()
  const late = withOpenTimeout(work.promise, 'late', 50)
  vi.advanceTimersByTime(50)
  expect(await late).toBe('late')
  work.resolve('file')
  expect(await withOpenTimeout(work.promise, 'late', 50)).toBe('file')
  await expect(withOpenTimeout(Promise.reject(new Error('gone')), 'late')).rejects.toThrow('gone')
  // The second and third calls settle before their timers fire, so the count is zero only because
  // each call clears its own timer.
  expect(vi.getTimerCount()).toBe(0)

  const attempt = newOpenAttempt()
  expect([isStale(attempt, 1), stillOwnsSurface(attempt, 1)]).toEqual([true, false])
  attempt.token = 1
  expect([isStale(attempt, 1), isStale(attempt, 2), stillOwnsSurface(attempt, 1)]).toEqual([
    false,
    true,
    true,
  ])
  // The token still equals 1, so cancelling alone must make the attempt stale.
  attempt.cancelled = true
  expect(isStale(attempt, 1)).toBe(true)
})
