// The language models that internal users can choose for their conversations with the agent.

type AgentModel = Readonly<{
  /** The agent's name for the model. */
  name: string
  label: string
  /** Replaces `label` with a translated message. */
  labelKey?: string
  descriptionKey: string
}>

/** Stands for no choice, so that the server decides. */
export const AUTO_MODEL = 'auto'
/** Shown as selected while the user has not chosen a model. */
export const DEFAULT_MODEL = 'gpt-5.6-luna'

/** In the order of the menu. */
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

const drawIcon = (color: string, path: string): string =>
  `data:image/svg+xml,${encodeURIComponent(
    `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 20 20"><rect width="20" height="20" rx="5" fill="${color}"/><path d="${path}" fill="none" stroke="#fff" stroke-width="2" stroke-linecap="round" stroke-linejoin="round"/></svg>`,
  )}`

const claudeIconUrl = drawIcon('#8d5f4a', 'M13.4 7.1a4.5 4.5 0 1 0 0 5.8')
const openaiIconUrl = drawIcon('#4c6a63', 'M10 5.5a4.5 4.5 0 1 0 0 9 4.5 4.5 0 0 0 0-9Z')
const googleIconUrl = drawIcon('#4d6691', 'M13.2 6.9A4.5 4.5 0 1 0 14.5 10H11')
const kimiIconUrl = drawIcon('#6c5c92', 'M7.2 5.5v9M13 5.5l-5.8 5.3M9.4 8.8l3.8 5.7')
const fireworksIconUrl = drawIcon('#8a4f6b', 'M7.8 14.5v-9h5M7.8 10h4.1')

/** Maps the beginning of a model's name to an icon. */
const ICONS: readonly (readonly [beginning: string, url: string])[] = [
  ...['gpt', 'o1', 'o3', 'o4'].map(beginning => [beginning, openaiIconUrl] as const),
  ['gemini', googleIconUrl],
  ['kimi', kimiIconUrl],
  ['deep-seek', fireworksIconUrl],
  ['deepseek', fireworksIconUrl],
]

/** Returns the address of the icon, or an empty text if the model has none. */
export const modelIcon = (name = ''): string => {
  const wanted = name.toLowerCase()
  if (wanted === AUTO_MODEL || wanted === 'minimax-m3') return ''
  return ICONS.find(([beginning]) => wanted.startsWith(beginning))?.[1] ?? claudeIconUrl
}
