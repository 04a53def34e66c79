/*
 * Checks `isVersionNewer` on pairs of versions, each in both directions.
 */
import { expect, test } from 'vitest'
import { isVersionNewer } from './versions.ts'

test.for([
  ['1.10.0', '1.9.9', 'newer'],
  ['1.2', '1.2.0', 'equal'],
  ['1.2.1', '1.2', 'newer'],
  ['1.2.3', '1.2.3-beta', 'newer'],
  ['1.2.4-beta', '1.2.3', 'newer'],
  ['1.2.3-rc', '1.2.3-beta', 'equal'],
  ['2.x.0', '1.0.0', 'unknown'],
  ['v2.0.0', '1.0.0', 'unknown'],
  ['2.0.0-', '1.0.0', 'unknown'],
  ['2.0.0-beta.1', '1.0.0', 'unknown'],
  ['', '1.0.0', 'unknown'],
] as const)('%s is beside %s: %s', ([candidate, other, relation]) => {
  // The swapped call is false in every row: an older or equal version is not newer, and an
  // unreadable text makes both calls false.
  expect([isVersionNewer(candidate, other), isVersionNewer(other, candidate)]).toEqual([
    relation === 'newer',
    false,
  ])
})
