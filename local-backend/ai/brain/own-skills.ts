// The skills that the user has written for the agent. Each is a SKILL.md, and none is ever run.

import { smartRules } from '../../agent/rules/smart-rules.ts'
import { OWN_SKILLS } from '../../sample/own-skills.ts'
import { keptRecords } from '../../store/kept.ts'
import type { UserStore } from '../../store/user-store.ts'
import { describeSchedule, skillSchedules } from './skill-schedules.ts'

export type OwnSkill = Readonly<{
  slug: string
  markdown: string
  icon: string
  /** Whether the agent may use the skill whenever it fits. Never set for a skill with a schedule. */
  isAutomatic: boolean
}>

const MOST_SKILLS = 50
const SLUG_FORM = /^[a-z0-9]+(-[a-z0-9]+)*$/

/** Reads the fields of the header, which stands between two lines of hyphens at the start of the text. */
const readHeader = (markdown: string): ReadonlyMap<string, string> => {
  const [, header = ''] = /^---\r?\n(.*?)\r?\n---(?:\r?\n|$)/s.exec(markdown) ?? []
  return new Map(
    header.split('\n').flatMap(line => {
      const [, key, value] = /^(\w+):\s*(.*?)\s*$/.exec(line) ?? []
      return key && value ? [[key, value] as const] : []
    }),
  )
}

/** Reads the skill's name. Undefined when the header lacks a name or a description. */
export const slugIn = (markdown: string): string | undefined => {
  const header = readHeader(markdown)
  const slug = header.get('name') ?? ''
  return SLUG_FORM.test(slug) && header.has('description') ? slug : undefined
}

const newSkill = (markdown: string, icon = 'sparkle'): OwnSkill => ({
  slug: slugIn(markdown) ?? '',
  markdown,
  icon,
  isAutomatic: false,
})

export const ownSkills = keptRecords<OwnSkill>('own-skill', () =>
  Object.fromEntries(
    OWN_SKILLS.map(({ markdown, icon }) => newSkill(markdown, icon)).map(skill => [skill.slug, skill]),
  ),
)

type Outcome = Readonly<{ skill: OwnSkill; isNew: boolean }>

/** Installs or replaces a skill. Returns an error code when it is refused. */
export const installSkill = (
  store: UserStore,
  markdown: string,
  { replaces }: Readonly<{ replaces: boolean }>,
): Outcome | 'bad_frontmatter' | 'skill_exists' | 'limit_exceeded' => {
  const skills = store.of(ownSkills)
  const slug = slugIn(markdown)
  if (!slug) return 'bad_frontmatter'
  const before = skills.get(slug)
  // Schedules identify a skill by this name alone, so rules and skills cannot share one.
  if ((before && !replaces) || store.of(smartRules).get(slug)) return 'skill_exists'
  if (!before && skills.all().length >= MOST_SKILLS) return 'limit_exceeded'
  const skill = before ? { ...before, markdown } : newSkill(markdown)
  skills.set(slug, skill)
  return { skill, isNew: !before }
}

export const describeOwnSkill = (store: UserStore, { slug, markdown, icon, isAutomatic }: OwnSkill) => {
  const header = readHeader(markdown)
  const schedule = store.of(skillSchedules).get(slug)
  return {
    slug,
    display_name: header.get('display_name') ?? slug,
    description: header.get('description'),
    icon,
    owner_dorov_id: store.user.id,
    surface: header.get('surface') ?? 'agent',
    enabled: true,
    auto_execute: isAutomatic,
    schedule: schedule ? describeSchedule(schedule) : null,
  }
}

export const deleteOwnSkill = (store: UserStore, slug: string): void =>
  store.transaction(() => {
    store.of(skillSchedules).delete(slug)
    store.of(ownSkills).delete(slug)
  })
