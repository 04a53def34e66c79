// Opens a conversation in which the agent changes an existing rule. All lists of rules use it.

import { onScopeDispose, proxyRefs, ref, shallowRef } from 'vue'
import { resolveRunMode } from '#renderer/brain/skill-rows.ts'
import { useNativeAgentShellStore } from '../agent-shell-store.ts'
import { useEmailAutomations } from '../automations-switch.ts'
import { useVelmoraSkills } from '../skills-store.ts'
import { type RuleReadProblem, readLiveRule } from './live-rule.ts'
import { buildEmailRuleEditSeed } from './rule-seeds.ts'
import type { EmailRuleTarget } from './seed-lines.ts'
import { SKILL_CREATOR_SESSION_STATE } from './seed-texts.ts'

type ListedRule = Pick<EmailRuleTarget, 'slug' | 'source'>

/**
 * First reads the rule. If the calling component has closed by then, no conversation begins. Otherwise `onOpen` decides when
 * it begins, because the user may have started something else there.
 */
export const useRuleOpening = ({ onOpen }: Readonly<{ onOpen: (begin: () => void) => void }>) => {
  const shell = useNativeAgentShellStore()
  const skills = useVelmoraSkills()
  const { automationsEnabled } = useEmailAutomations()
  const opening = shallowRef<ListedRule | null>(null)
  const problem = ref<RuleReadProblem | null>(null)
  let isWanted = true
  onScopeDispose(() => {
    isWanted = false
  })

  const readTarget = async ({ slug, source }: ListedRule): Promise<EmailRuleTarget | RuleReadProblem> => {
    const own = source === 'sandbox' ? skills.customSkills.find(({ id }) => id === slug) : undefined
    const ownerDorovId = own?.ownerDorovId ?? null
    if (source === 'sandbox' && !ownerDorovId) return 'missing'
    const rule = await readLiveRule({ slug, source, ownerDorovId })
    if (typeof rule === 'string') return rule
    const { skill, body } = rule
    const action = (skill ? skill.description : own?.sub)?.trim()
    return {
      slug,
      source,
      ownerDorovId,
      body,
      name: skill?.displayName ?? own?.label ?? slug,
      when: skill?.triggerSummary ?? '',
      actions: action ? [action] : [],
      mode: resolveRunMode(skill ?? own ?? { autoExecute: false }),
      revision: skill?.revision ?? null,
    }
  }

  return proxyRefs({
    /** The rule that is being read. */
    opening,
    /** Why the last rule could not be opened. */
    problem,

    async openRule(listed: ListedRule): Promise<void> {
      if (!automationsEnabled.value || opening.value) return
      const isSameUser = shell.fence()
      opening.value = listed
      problem.value = null
      const target = await readTarget(listed)
      opening.value = null
      if (!isWanted || !automationsEnabled.value || !isSameUser()) return
      if (typeof target === 'string') {
        problem.value = target
        return
      }
      onOpen(() =>
        shell.enterChat({
          seed: buildEmailRuleEditSeed(target),
          displayText: target.name,
          createSessionState: { ...SKILL_CREATOR_SESSION_STATE, skills_writable: false, creator_mode: false },
        }),
      )
    },
  })
}
