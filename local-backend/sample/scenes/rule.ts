import { z } from 'zod'
import {
  EMAIL_RULE_FENCE,
  RULE_AGENT_MARKER,
  RULE_CATALOG_MARKER,
  RULE_TARGET_MARKER,
} from '#shared/agent/rule-formats.ts'
import { agentProjects } from '../../agent/projects.ts'
import type { Scene, SceneAgent } from '../../agent/scene.ts'

type Action = Readonly<{ action: string; params?: Readonly<Record<string, unknown>> }>

const DEFAULT_REQUEST = 'Star invoices and forward them to accounts@ellison-partner.example'
/** The prompt when the user wants to change the rule but has not said how yet. */
const REVISION = 'Please help me revise this draft.'
const DEFAULT_CHANGE = 'Note who has to answer, and until when'

const ADDRESS = /[^\s,;<>"“”]+@[^\s,;<>"“”]*[^\s,;<>"“”.]/g
const QUOTED = /"([^"]+)"/

/**
 * Verbs of a request with the actions that they mean. The first match wins. Words in quotes name a folder or
 * a label.
 */
const VERBS: readonly (readonly [RegExp, (request: string) => Action | undefined])[] = [
  [
    /\bforward\b/i,
    request => {
      const to = request.match(ADDRESS)
      return to ? { action: 'forward', params: { to } } : undefined
    },
  ],
  [/\bstar\b/i, () => ({ action: 'star' })],
  [/\bunread\b/i, () => ({ action: 'mark_unread' })],
  [/\bread\b/i, () => ({ action: 'mark_read' })],
  [/\blabel\b/i, request => named('add_label', 'label', request)],
  [/\bmove\b/i, request => named('move_to_folder', 'folder', request)],
  [/\barchive\b/i, () => ({ action: 'archive' })],
  [/\bdelete\b/i, () => ({ action: 'delete' })],
  [/\b(spam|junk)\b/i, () => ({ action: 'mark_spam' })],
]

const named = (action: string, parameter: string, request: string): Action | undefined => {
  const name = QUOTED.exec(request)?.[1]
  return name ? { action, params: { [parameter]: name } } : undefined
}

/** Words of a request that belong to the action and not to the condition. */
const NOT_THE_CONDITION =
  /\b(forward|star|mark|as|unread|read|label|move|archive|delete|spam|junk|and|then|them|it|to|into|with|every|everything|all|always|please)\b/gi

/** Proposes a rule that follows from the user's words, or changes the rule that the conversation is about. */
const rule: Scene = {
  name: 'rule',
  opening: REVISION,
  markers: [RULE_CATALOG_MARKER, RULE_TARGET_MARKER],
  async play(agent) {
    if (agent.prompt.includes(REVISION))
      return agent.say('What shall I change? Tell me the whole rule, and begin with the word “rule”.')
    const target = findTarget(agent)
    if (target) return proposeChange(agent, target)
    const request = readRequest(agent.prompt) || DEFAULT_REQUEST
    if (!isAboutRules(agent))
      return agent.say(
        `I make rules for your mail under “Automations”, at the top of the home screen. Write there: “${request}”`,
      )
    const actions = VERBS.flatMap(([verb, read]) => (verb.test(request) ? (read(request) ?? []) : []))
    // The rule is then carried out by the agent that the user has chosen.
    const isForAgent = actions.length === 0 || agent.prompt.includes(`\n${RULE_AGENT_MARKER}`)
    const when = conditionIn(request)
    const steps = actions.map(describeAction)
    await agent.say(
      `This is the rule. Look at it and save it, or tell me what to change.\n\n${snapshot({
        name: `${when.slice(0, 1).toUpperCase()}${when.slice(1)}`,
        when,
        actions: isForAgent ? [request] : steps,
        runtime: isForAgent ? 'agent' : 'quick',
        quick_actions: isForAgent ? [] : steps,
        quick_action: isForAgent ? null : actions.length === 1 ? actions[0] : actions,
        agent_prompt: isForAgent ? request : null,
      })}`,
    )
  },
}

/** Whether the conversation is about rules. Only there the application has a card to show and save one. */
const isAboutRules = ({ store, projectId }: SceneAgent): boolean => {
  const said = JSON.stringify(agentProjects(store).messagesOf(projectId))
  return said.includes(RULE_CATALOG_MARKER) || said.includes(RULE_TARGET_MARKER)
}

const snapshot = (value: object): string =>
  `${EMAIL_RULE_FENCE}\n${JSON.stringify(value, undefined, 2)}\n\`\`\``

const WORDING: Readonly<Record<string, string>> = {
  forward: 'Forward to',
  star: 'Star',
  mark_unread: 'Mark as unread',
  mark_read: 'Mark as read',
  add_label: 'Label as',
  move_to_folder: 'Move to',
  archive: 'Archive',
  delete: 'Move to the trash',
  mark_spam: 'Mark as spam',
}

const describeAction = ({ action, params = {} }: Action): string =>
  [WORDING[action], Object.values(params).flat().join(', ')].join(' ').trim()

const conditionIn = (request: string): string => {
  const words = request.replaceAll(ADDRESS, '').replace(QUOTED, '').replaceAll(NOT_THE_CONDITION, '')
  return words.replace(/[\s.,;:!]+/g, ' ').trim() || (QUOTED.exec(request)?.[1] ?? 'invoices')
}

/**
 * Reads the user's request, which is inside the application's instructions or follows the name of the scene.
 */
const readRequest = (prompt: string): string => {
  if (!prompt.includes(RULE_CATALOG_MARKER)) return prompt.replace(/^\s*rule[\s:,]*/i, '').trim()
  const [, condition, action] = /^IF: (.*)\nTHEN: (.*)$/m.exec(prompt) ?? []
  return condition ? `${action}: ${condition}` : (/^“(.*?)”$/ms.exec(prompt)?.[1]?.trim() ?? '')
}

const Target = z.object({
  name: z.string(),
  when: z.string().nullish(),
  actions: z.array(z.string()),
  body: z.string(),
})
type Target = z.infer<typeof Target>

/** Maps a project to the latest proposal for the rule that it changes. */
const changedRules = () => new Map<string, Target>()

const findTarget = ({ store, projectId, prompt }: SceneAgent): Target | undefined => {
  const encoded = prompt.split(RULE_TARGET_MARKER)[1]?.split('\n')[0]
  if (encoded === undefined) return store.of(changedRules).get(projectId)
  return Target.parse(JSON.parse(decodeURIComponent(encoded)))
}

const proposeChange = async (agent: SceneAgent, target: Target): Promise<void> => {
  const { prompt, projectId, store } = agent
  const change = (!prompt.includes(RULE_TARGET_MARKER) && readRequest(prompt)) || DEFAULT_CHANGE
  const changed = {
    name: target.name,
    when: target.when ?? '',
    actions: [...target.actions, change],
    body: `${target.body.trimEnd()}\n- ${change}\n`,
  }
  store.of(changedRules).set(projectId, changed)
  await agent.say(`"${target.name}" would get one more step: ${change}\n\n${snapshot(changed)}`)
}

export default rule
