// The rules of the review while the user changes them. The server gets the changes only when they are saved.

import { computed, onScopeDispose, ref, shallowReactive, shallowRef, toRefs } from 'vue'
import { callMain, type MainCall } from '#renderer/core/bridge.ts'
import { keepUnchanged } from '#renderer/core/keep-unchanged.ts'
import { messageOf } from '#shared/outside-values.ts'
import {
  parseSendCheckRuleCatalog,
  parseSendCheckRuleSettings,
  type SendCheckRuleCatalog,
  type SendCheckRuleRow,
  type SendCheckRuleSettings,
} from '#shared/send-check/rules.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import { sendCheckTelemetry } from '../telemetry.ts'

type Editable<Value> = { -readonly [Field in keyof Value]: Editable<Value[Field]> }
export type EditableRule = Editable<SendCheckRuleRow>

type WrittenRules = Pick<SendCheckRuleSettings, 'overrides' | 'customRules'>

type RulesError = 'loadError' | 'conflict' | 'invalidRules' | 'saveError'

export const useSendCheckRules = () => {
  const rows = ref<EditableRule[]>([])
  /** The revision of the stored rules that the rows started from. A save is refused once others are stored. */
  const revision = shallowRef('0')
  const state = shallowReactive({ loading: false, saving: false, error: null as RulesError | null })
  const busy = computed(() => state.loading || state.saving)
  /** Rules that were sent without getting an answer, so the server may have stored them. */
  let unanswered: readonly WrittenRules[] = []
  let isLeft = false
  onScopeDispose(() => {
    isLeft = true
  })

  /** The rules as the rows have them. Throws while they are not valid. */
  const settings = (): SendCheckRuleSettings =>
    parseSendCheckRuleSettings({
      revision: revision.value,
      overrides: Object.fromEntries(rows.value.flatMap(overrideOf)),
      customRules: rows.value.filter(({ builtin }) => !builtin),
    })
  const valid = computed(() => {
    try {
      settings()
      return rows.value.length > 0
    } catch {
      return false
    }
  })

  /** Loads or saves. The stored rules, with which the server answers, replace the rows. */
  const exchange = async (
    activity: 'loading' | 'saving',
    call: MainCall<IpcResult<SendCheckRuleCatalog>>,
    describeFailure: (message: string) => RulesError,
  ): Promise<boolean> => {
    Object.assign(state, { [activity]: true, error: null })
    const answer = await callMain(call)
    if (isLeft) return false
    state[activity] = false
    try {
      if (!answer.success) throw new Error(answer.error.message)
      const catalog = parseSendCheckRuleCatalog(answer.data)
      rows.value = [...catalog.rules]
      revision.value = catalog.revision
      unanswered = []
      return true
    } catch (error) {
      state.error = describeFailure(messageOf(error))
      return false
    }
  }

  /**
   * Takes over the stored revision if this form itself has made it. The next save would otherwise be refused, as after
   * a change by somebody else.
   */
  const takeUpOwnRevision = async (): Promise<void> => {
    const answer = await callMain(main => main.sendCheck?.getRules())
    if (!answer.success) return
    const { overrides, customRules, revision: storedRevision } = answer.data
    const isOwn = unanswered.some(sent => keepUnchanged(sent, { overrides, customRules }) === sent)
    if (isOwn) revision.value = storedRevision
  }

  return {
    rows,
    busy,
    ...toRefs(state),
    valid,
    settings,

    /** Loads the stored rules. Unsaved changes are lost. */
    async load(): Promise<void> {
      if (busy.value) return
      await exchange(
        'loading',
        main => main.sendCheck?.getRules(),
        () => 'loadError',
      )
    },

    /** Returns whether the rules are stored. */
    async save(): Promise<boolean> {
      if (busy.value || !valid.value) return false
      state.saving = true
      if (unanswered.length > 0) await takeUpOwnRevision()
      if (isLeft) return false
      const changed = settings()
      const isSaved = await exchange(
        'saving',
        main => main.sendCheck?.saveRules(changed),
        message => {
          if (message.includes('send_check_rules_changed')) return 'conflict'
          return message.includes('send_check_rules_invalid') ? 'invalidRules' : 'saveError'
        },
      )
      const { overrides, customRules } = changed
      if (isSaved)
        sendCheckTelemetry('rules_saved', {
          enabled_rules: rows.value.filter(({ enabled }) => enabled).length,
          custom_rules: customRules.length,
          edited_defaults: Object.values(overrides).filter(({ question }) => question).length,
        })
      else if (state.error === 'saveError') unanswered = [...unanswered, { overrides, customRules }]
      return isSaved
    },
  }
}

/** Whether the rule lacks a text that every rule needs. */
export const isIncomplete = (rule: EditableRule): boolean => {
  const { instructions, criteria } = rule.question
  const texts = [instructions, criteria.true, criteria.false, ...(rule.builtin ? [] : [rule.title])]
  return texts.some(text => !text.trim())
}

/** The user's change of a built-in rule. Empty for one that is unchanged. */
const overrideOf = (rule: EditableRule) => {
  if (!rule.builtin) return []
  const { id, enabled, question, defaultEnabled, defaultQuestion } = rule
  const isReworded = JSON.stringify(question) !== JSON.stringify(defaultQuestion)
  if (!isReworded && enabled === defaultEnabled) return []
  return [[id, { enabled, question: isReworded ? question : null }] as const]
}
