/*
 * Runs one fixed list of commands through listSlashEntries with different queries and compares the
 * keys of the returned rows, so both the choice of rows and their order count.
 */
import { expect, test } from 'vitest'
import type { SkillCommand, SlashCommand } from './composer-state.ts'
import { listSlashEntries } from './slash-entries.ts'

const skill = (slug: string, label: string, group: SkillCommand['group']): SkillCommand => ({
  action: 'skill',
  name: slug,
  slug,
  label,
  sub: '',
  preset: false,
  group,
  prompt: '',
})

/**
 * A skill and a command share the name "new", so only the prefix of the key tells their rows
 * apart.
 */
const COMMANDS: readonly SlashCommand[] = [
  skill('find-it', 'Find it for me', 'email'),
  skill('tides', 'When is high water?', 'other'),
  skill('client-update', 'Update for a café', 'email'),
  skill('new', 'Lift the bridge', 'other'),
  { action: 'command', name: 'new', label: 'New conversation', sub: '' },
]
const [FIND, TIDES, UPDATE, BRIDGE, NEW] = [
  'skill:find-it',
  'skill:tides',
  'skill:client-update',
  'skill:new',
  'command:new',
]

// "/ne" finds both entries named "new", but "/ew" only the skill, because a command must begin
// with the query. Of "//" just the first slash is dropped, and no name contains the second.
test.each<[query: string, isUnfolded: boolean, keys: readonly unknown[]]>([
  ['/', false, ['h:email', FIND, UPDATE, 'toggle:other', NEW]],
  ['/', true, ['h:email', FIND, UPDATE, 'toggle:other', TIDES, BRIDGE, NEW]],
  ['/FOR', false, [FIND, UPDATE]],
  ['/cafe', false, [UPDATE]],
  ['/i', false, ['h:email', FIND, UPDATE, 'h:other', TIDES, BRIDGE]],
  ['/tides', false, ['h:other', TIDES]],
  ['/ne', false, ['h:other', BRIDGE, NEW]],
  ['/ew', false, ['h:other', BRIDGE]],
  ['//', true, []],
])('what "%s" finds, with the other skills unfolded: %s', (query, isUnfolded, keys) => {
  expect(listSlashEntries(COMMANDS, query, isUnfolded).map(({ key }) => key)).toEqual(keys)
})
