// The language models that internal users can choose for their conversations with the agent.

import { until } from '@vueuse/core'
import { useInternalUser } from '#renderer/core/internal-user.ts'
import { readDogfoodPref } from '#renderer/core/preferences/dogfood-preferences.ts'

type AgentModel = Readonly<{
  /** As the agent knows it. */
  name: string
  label: string
  /** The message that replaces `label`. */
  labelKey?: string
  descriptionKey: string
}>

/** Stands for no choice. */
export const AUTO_MODEL = 'auto'

/** In the order of the picker. */
export const AGENT_MODELS: readonly AgentModel[] = [
  { name: 'gpt-5.6-luna', label: 'GPT-5.6 Luna', descriptionKey: 'agent.models.desc.vedovudDefault' },
  { name: 'gpt-5.4', label: 'GPT-5.4', descriptionKey: 'agent.models.desc.classicOpenai' },
  {
    name: AUTO_MODEL,
    label: 'Use dogfood default',
    labelKey: 'settings.dogfood.agentModelDefault',
    descriptionKey: 'agent.models.desc.auto',
  },
  { name: 'minimax-m3', label: 'MiniMax M3', descriptionKey: 'agent.models.desc.minimaxExperiment' },
  {
    name: 'claude-sonnet-5',
    label: 'Claude Sonnet 5',
    descriptionKey: 'agent.models.desc.latestAnthropic',
  },
  { name: 'claude-sonnet-4-6', label: 'Claude Sonnet 4.6', descriptionKey: 'agent.models.desc.balanced' },
  {
    name: 'claude-opus-4-8',
    label: 'Claude Opus 4.8',
    descriptionKey: 'agent.models.desc.adaptiveLongContext',
  },
  {
    name: 'claude-opus-4-7',
    label: 'Claude Opus 4.7',
    descriptionKey: 'agent.models.desc.adaptiveLongContext',
  },
  { name: 'claude-opus-4-6', label: 'Claude Opus 4.6', descriptionKey: 'agent.models.desc.mostPowerful' },
  { name: 'gpt-5.5', label: 'GPT-5.5', descriptionKey: 'agent.models.desc.latestOpenai' },
  { name: 'gpt-5.6-sol', label: 'GPT-5.6 Sol', descriptionKey: 'agent.models.desc.highPerformanceOpenai' },
  { name: 'gpt-5.6-terra', label: 'GPT-5.6 Terra', descriptionKey: 'agent.models.desc.versatileOpenai' },
  {
    name: 'deep-seek-v4-pro',
    label: 'DeepSeek V4 Pro',
    descriptionKey: 'agent.models.desc.powerfulDeepseek',
  },
  {
    name: 'deep-seek-v4-flash',
    label: 'DeepSeek V4 Flash',
    descriptionKey: 'agent.models.desc.fastDeepseek',
  },
  {
    name: 'deep-seek-v4.1-flash',
    label: 'DeepSeek V4.1 Flash',
    descriptionKey: 'agent.models.desc.fastDeepseek',
  },
  { name: 'kimi-k2p6', label: 'Kimi K2.6', descriptionKey: 'agent.models.desc.latestKimi' },
  { name: 'gemini-3.8-flash', label: 'Gemini 3.8 Flash', descriptionKey: 'agent.models.desc.fastGoogle' },
  {
    name: 'gemini-3.1-pro-preview',
    label: 'Gemini 3.1 Pro Preview',
    descriptionKey: 'agent.models.desc.balanced',
  },
]

const STORAGE_KEY = 'vedovud.agentModel'

/** Null without a choice, or when the chosen model is no longer offered. */
export const readChosenModel = (): string | null => {
  const name = localStorage.getItem(STORAGE_KEY)
  return name !== AUTO_MODEL && AGENT_MODELS.some(model => model.name === name) ? name : null
}

/** What a conversation begins with. Absent for all to whom no choice is offered: then the server chooses. */
export const effectiveAgentModel = async (): Promise<string | undefined> => {
  const chosen = readChosenModel()
  if (!chosen) return undefined
  const user = useInternalUser()
  await until(() => user.dogfoodLoaded).toBe(true)
  const isOffered = user.isDogfood && readDogfoodPref('vedovud-agent-model-selector-enabled')
  return isOffered ? chosen : undefined
}
