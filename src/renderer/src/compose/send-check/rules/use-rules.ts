// The rules of the review while the user changes them. The server gets the changes only when they are saved.

import { computed, onScopeDispose, ref, shallowReactive, shallowRef, toRefs } from 'vue'
import { callMain, type MainCall } from '#renderer/core/bridge.ts'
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

type RulesError = 'loadError' | 'conflict' | 'invalidRules' | 'saveError'

export const useSendCheckRules = () => {
  const rows = ref<EditableRule[]>([])
  /** Of the stored rules that the rows started from. A save is refused once others are stored. */
  const revision = shallowRef('0')
  /** As JSON. */
  const storedRows = shallowRef('[]')
  const state = shallowReactive({ loading: false, saving: false, error: null as RulesError | null })
  const busy = computed(() => state.loading || state.saving)
  let isLeft = false
  onScopeDispose(() => {
    isLeft = true
  })

  /** Throws while the rows are no valid rules. */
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

  /** The stored rules, which the call answers, replace the rows. */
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
      storedRows.value = JSON.stringify(catalog.rules)
      rows.value = [...catalog.rules]
      revision.value = catalog.revision
      return true
    } catch (error) {
      state.error = describeFailure(messageOf(error))
      return false
    }
  }

  return {
    rows,
    busy,
    ...toRefs(state),
    valid,
    hasChanges: computed(() => JSON.stringify(rows.value) !== storedRows.value),
    settings,

    /** Drops what has not been saved. */
    async load(): Promise<void> {
      if (busy.value) return
      await exchange(
        'loading',
        main => main.sendCheck?.getRules(),
        () => 'loadError',
      )
    },

    /** Answers whether the rules are stored. */
    async save(): Promise<boolean> {
      if (busy.value || !valid.value) return false
      const changed = settings()
      const isSaved = await exchange(
        'saving',
        main => main.sendCheck?.saveRules(changed),
        message => {
          if (message.includes('send_check_rules_changed')) return 'conflict'
          return message.includes('send_check_rules_invalid') ? 'invalidRules' : 'saveError'
        },
      )
      if (isSaved)
        sendCheckTelemetry('rules_saved', {
          enabled_rules: rows.value.filter(({ enabled }) => enabled).length,
          custom_rules: changed.customRules.length,
          edited_defaults: Object.values(changed.overrides).filter(({ question }) => question).length,
        })
      return isSaved
    },
  }
}

/** Whether a text that every rule needs is blank. */
export const isIncomplete = (rule: EditableRule): boolean => {
  const { instructions, criteria } = rule.question
  const texts = [instructions, criteria.true, criteria.false, ...(rule.builtin ? [] : [rule.title])]
  return texts.some(text => !text.trim())
}

/** None for a built-in rule that is as it comes. */
const overrideOf = (rule: EditableRule) => {
  if (!rule.builtin) return []
  const { id, enabled, question, defaultEnabled, defaultQuestion } = rule
  const isReworded = JSON.stringify(question) !== JSON.stringify(defaultQuestion)
  if (!isReworded && enabled === defaultEnabled) return []
  return [[id, { enabled, question: isReworded ? question : null }] as const]
}
