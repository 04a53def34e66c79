// The day's mail as cards in four sections, each with what the assistant proposes to do about it.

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
  /** Bodies are read when a card opens. */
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

/** A direction that the answer could take. */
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
  /** Only in the section of mail that can go. */
  cleanupAction?: Readonly<{
    type: 'delete' | 'unsubscribe'
    reason: string
    /** It can be done without asking. */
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
  /** Always the four, also without cards. */
  sections: readonly CardHomeSection[]
  pipelineHealth: Readonly<{
    status: string
    lastBriefAt?: string
    lastWebhookOkAt?: string
    degradedReasons: readonly string[]
  }>
  /** How far the first reading of each mailbox has come. */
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
