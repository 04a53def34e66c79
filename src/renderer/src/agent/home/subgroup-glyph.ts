/*
 * Picks a sign for a subgroup by testing its words against an ordered list of patterns, and maps
 * the sign to an icon. An earlier pattern wins wherever its word stands: "Weekly digest" with a
 * to-do "Your INVOICE 7" gets 'receipt', not 'newsletter'.
 */
import type { IconName } from '#renderer/core/icons.ts'
import type { AgentTodo } from '#shared/types/agent-todo.ts'

type SubgroupGlyph = 'receipt' | 'github' | 'chat' | 'tag' | 'newsletter' | 'calendar' | 'bell' | 'folder'

type Subgroup = Readonly<{ label: string; summary: string; todos: readonly Pick<AgentTodo, 'text'>[] }>

/** The first match counts. */
const WORDS: readonly (readonly [SubgroupGlyph, RegExp])[] = [
  ['receipt', /receipt|invoice|billing|账单|发票|refund|renewal/],
  ['github', /github|pull request|pr #|bugbot|\bci\b|merge/],
  ['chat', /聊天|消息|\bchat\b|slack/],
  ['tag', /promotion|promo\b|discount|sale\b|% off|优惠|折扣/],
  ['newsletter', /newsletter|digest|订阅|周报|weekly/],
  ['calendar', /日历|会议|calendar|meeting|invite|rsvp/],
  ['bell', /通知|notification|alert|提醒|notice|reminder/],
]

/** Guesses the topic of a subgroup from its words. */
export const subgroupGlyph = ({ label, summary, todos }: Subgroup): SubgroupGlyph => {
  // The patterns are in lower case, so the text must be too. Only three to-dos count: a "CI
  // failed" in fourth place has no effect.
  const text = [label, summary, ...todos.slice(0, 3).map(todo => todo.text)].join(' ').toLowerCase()
  return WORDS.find(([, words]) => words.test(text))?.[0] ?? 'folder'
}

export const GLYPH_ICONS: Readonly<Record<SubgroupGlyph, IconName>> = {
  receipt: 'receipt',
  github: 'pullRequest',
  chat: 'convBars',
  tag: 'tag',
  newsletter: 'newspaper',
  calendar: 'calendar',
  bell: 'bell',
  folder: 'folder',
}
