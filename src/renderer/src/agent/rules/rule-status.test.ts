import { expect, test } from 'vitest'
import type { EmailRuleDraft } from './rule-draft.ts'
import { describeRuleStatus, type RuleSaveState } from './rule-status.ts'
import type { EmailRuleTarget } from './seed-lines.ts'

const draft: EmailRuleDraft = { name: 'Bills', when: 'bills', actions: ['Star'] }
const idle: RuleSaveState = {
  draft,
  target: null,
  saving: false,
  updating: false,
  dirty: false,
  saved: false,
  requested: false,
  commitStale: false,
  commitStatus: null,
}
const target: EmailRuleTarget = {
  slug: 'bills',
  source: 'email',
  body: '- star',
  name: 'Bills',
  when: '',
  actions: [],
  mode: 'on_demand',
}

test('each state of a rule has its status, its notice and its error', () => {
  const cases: [Partial<RuleSaveState>, string, string | null, string | null][] = [
    [{}, 'previewDraft', null, null],
    [{ requested: true }, 'previewRequested', null, null],
    [{ requested: true, commitStatus: 'error' }, 'previewDraft', null, 'ruleSaveFailed'],
    [{ commitStatus: 'saved_enabled' }, 'ruleSavedEnabled', 'ruleSavedEnabled', null],
    [{ commitStatus: 'saved_on_demand', updating: true }, 'previewUpdating', 'ruleSavedOnDemand', null],
    [{ commitStatus: 'enable_failed' }, 'ruleSavedOnDemand', null, 'ruleEnableFailed'],
    [{ commitStatus: 'saved_enabled', commitStale: true }, 'unsavedChanges', null, null],
    [{ commitStatus: 'saved_enabled', saving: true, updating: true }, 'ruleSaving', null, null],
    [{ commitStatus: 'agent_disabled' }, 'previewDraft', null, 'automationAgentDisabled'],
    [{ target }, 'existingRule', null, null],
    [{ target, saved: true }, 'changesSaved', 'changesSaved', null],
    [
      { target, saved: true, dirty: true, commitStatus: 'conflict' },
      'unsavedChanges',
      null,
      'ruleSaveConflict',
    ],
  ]
  const keyOf = (name: string | null) => name && `emailbrain.skills.${name}`
  for (const [changes, status, notice, error] of cases)
    expect(describeRuleStatus({ ...idle, ...changes }), JSON.stringify(changes)).toMatchObject({
      statusKey: keyOf(status),
      savedNoticeKey: keyOf(notice),
      commitErrorKey: keyOf(error),
    })
})

test('the user reads what a rule does and what it risks, and an agent run carries out no step', () => {
  const forward = { action: 'forward', to: ['a@b.example', 'c@b.example'] } as const
  const describe = (changes: Partial<EmailRuleDraft> | null) =>
    describeRuleStatus({ ...idle, draft: changes && { ...draft, ...changes } })
  const steps = [forward, { action: 'delete', permanent: true }, { action: 'star' }] as const
  const risky = describe({ actions: [], quickSteps: steps })
  expect(risky.quickActionList).toEqual(['forward', 'delete', 'star'])
  expect(risky.risks).toEqual([
    { key: 'emailbrain.skills.ruleRiskForward', to: 'a@b.example, c@b.example' },
    { key: 'emailbrain.skills.ruleRiskDeletePermanent' },
  ])
  expect(describe({ quickAction: { action: 'delete' }, quickActions: ['Bin it'] })).toMatchObject({
    quickActionList: ['Bin it'],
    risks: [{ key: 'emailbrain.skills.ruleRiskDelete' }],
  })
  expect(describe({ runtime: 'agent', quickAction: forward }).risks).toEqual([])
  expect(describe(null)).toMatchObject({ quickActionList: [], risks: [], newRuleComplete: false })
  expect(describe({ when: '' }).newRuleComplete).toBe(false)
  expect(describe({ actions: [] }).newRuleComplete).toBe(false)
  expect(describe({}).newRuleComplete).toBe(true)
})
