// The day's mail as cards in four sections, each card with an action that the assistant proposes.

export type CardHomeEmail = Readonly<{
  id: string
  messageId: string
  threadId?: string
  conversationId?: string
  accountId: string
  accountEmail: string
  platform: 'gmail' | 'outlook' | 'imap'
  folderId: string
  subject: string
  from: Readonly<{ name: string; email: string }>
  to: readonly string[]
  cc: readonly string[]
  bcc: readonly string[]
  receivedAt: string
  snippet: string
  /** Always empty here: bodies are read when a card opens. */
  bodyText: ''
  hasAttachments: boolean
  attachments: readonly Readonly<{ id: string; name: string; mimeType: string; size: number }>[]
  /** Message-IDs. */
  references?: readonly string[]
}>

export type CardHomeDraft = Readonly<{
  to: readonly string[]
  cc: readonly string[]
  bcc: readonly string[]
  subject: string
  bodyText: string
  bodyHtml?: string
  snippet: string
  contentType: string
}>

/** One way in which the message could be answered. */
export type CardHomeChoice = Readonly<{ id: string; label: string; preview: string }>

export type CardHomeCard = Readonly<{
  id: string
  aiAction: 'send' | 'ai_generate' | 'archive' | 'delete' | 'unsubscribe'
  aiReason: string
  aiSummary?: string
  aiSummaryShort?: string
  /** At least one. */
  emails: readonly CardHomeEmail[]
  draft?: CardHomeDraft
  aiChoices: readonly CardHomeChoice[]
  /** Only in the section "cleanup". */
  cleanupAction?: Readonly<{
    type: 'delete' | 'unsubscribe'
    reason: string
    /** Whether it can be done without asking the user. */
    isSafe: boolean
    method?: string
    url?: string
    capability?: string
  }>
}>

export type CardHomeSection = Readonly<{
  id: 'quick_wins' | 'needs_you' | 'just_archive' | 'cleanup'
  label: string
  subtitle: string
  emoji: string
  cards: readonly CardHomeCard[]
}>

export type CardHomeSummary = Readonly<{
  greeting: string
  description: string
  timeEstimateMinutes: number
  generatedAt: string
  /** Always the four sections, even without cards. */
  sections: readonly CardHomeSection[]
  pipelineHealth: Readonly<{
    status: string
    lastBriefAt?: string
    lastWebhookOkAt?: string
    degradedReasons: readonly string[]
  }>
  /** Progress of the first reading of each account. */
  bootstrap: Readonly<{
    allReady: boolean
    perAccount: readonly Readonly<{
      account: string
      state: string
      stageLabel?: string
      messagesFetched?: number
      messagesTotalEstimated?: number
      percent?: number
      startedAt?: string
      updatedAt?: string
      completedAt?: string
      error?: string
    }>[]
  }>
  classifiedCount: number
  accountCount: number
}>

export type CardCompleteRequest = Readonly<{
  cardId: string
  action: CardHomeCard['aiAction'] | 'snooze'
  sectionId: string
  accountEmail: string
  threadId: string
  choiceId?: string
}>

export type CardAiGenerateRequest = Readonly<{
  cardId: string
  choiceId: string
  accountId: string
  accountEmail: string
}>
