// The operations that one section of the composer offers to the others. What only the templates and the host call needs
// no line here.

import type { ComputedRef, Ref, ShallowUnwrapRef } from 'vue'
import type { Account } from '#shared/types/account.ts'
import type { CloudFileSource } from '#shared/types/cloud-files.ts'
import type {
  ComposeAttachmentRef,
  ComposeDraftSnapshot,
  ComposeEmailData,
  ComposerMode,
} from '#shared/types/compose.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { AiWriteCommitIntent } from './ai-write/session/session-state.ts'
import type { FromIdentityOption } from './from-identities.ts'
import type { SendCheckIntent, SendCheckSession } from './send-check/session-contract.ts'

export type UploadOptions = Readonly<{
  /** A picture that came with HTML stays as a broken one. Any other goes, and the user is told. */
  onInlineFailure?: 'neutralize'
}>

export type StoredPicture = Readonly<{
  /** Normalised. */
  cid: string
  storageUrl: string
  filename: string
  mimeType?: string | null | undefined
}>

export type ComposerOperations = Readonly<{
  initAccount(): void
  primeFromMode(): void
  /** For a message that answers nothing. */
  signNewMessage(): void
  /** For a signature that has loaded late, and for that of another account. */
  signUntouchedBody(): void
  /** How this message is signed: "draft" for one that was saved. */
  signatureMode(): ComposerMode
  /** If the account has one. */
  addPromoLine(mode: ComposerMode, body: string): string
  /** `previous` is the account that the message was sent from until now. */
  signForSender(previous: Account | null): void
  /** The HTML of the signature that takes its place once the assistant has finished. Null when none waits. */
  waitingSignature(): string | null
  applyWaitingSignature(content: string): void
  /** For a parsed body that the editor shows next: its quote loads only what the reader would. */
  holdPictures(content: HTMLElement): void
  /** Shows `state.body`. Only before the user has edited: it ends the editor's undo history. */
  fillEditor(): void
  /** Shows a `state.body` that was changed as HTML, and reports it as an edit. */
  showChangedBody(): void
  /** Puts parsed HTML in place of the selection, as one step of undo, and reports it. */
  insertContent(content: HTMLElement): void
  /** Something has changed behind the template: what takes that out would take the newer words along. */
  endTemplateUndo(): void

  /** All addresses of the user, and those that a reply leaves out. */
  identityCtx: ComputedRef<Readonly<{ options: readonly FromIdentityOption[]; selfAddrs: readonly string[] }>>
  offeredFromOptions: ComputedRef<readonly FromIdentityOption[]>
  selectedFromOption: ComputedRef<FromIdentityOption | null>
  /** What the draft records as its sender. Null for the account's own address that nobody has picked. */
  selectedFromAddress: ComputedRef<string | null>

  canSend: ComputedRef<boolean>
  wireBody(path: 'send' | 'draft'): string
  isUploading: ComputedRef<boolean>
  /** The pictures of the body are in the list too, but show as no chips. */
  visibleAttachments: ComputedRef<readonly ComposeAttachmentRef[]>
  plainAttachments(): readonly ComposeAttachmentRef[]
  attachFromSource(source: 'local' | CloudFileSource): void
  attachmentsForPayload(): readonly ComposeAttachmentRef[] | undefined
  /** Null when the user has removed it meanwhile. Answers the entry as it was. */
  changeAttachment(
    clientId: string | undefined,
    change: Partial<ComposeAttachmentRef>,
  ): ComposeAttachmentRef | null
  reportAttachmentErrors(...messages: readonly string[]): void
  /** Takes files of this device into the message. `errors` are shown with those that it finds itself. */
  processFiles(files: readonly File[], errors?: readonly string[]): Promise<void>
  stopAtOpenName(): boolean
  uploadOne(entry: ComposeAttachmentRef, file: File, options?: UploadOptions): Promise<void>
  /** The message leaves from another mailbox now. */
  carryFilesFrom(accountId: string): Promise<void>
  insertInlineImagePlaceholder(file: File): Promise<ComposeAttachmentRef | null>
  /** Valid until the composer closes. Null when it has closed already. */
  createPictureUrl(bytes: Blob): string | null
  /** The picture stays in the text as a broken one, and leaves the list. */
  neutralizeAdoptedImg(entry: ComposeAttachmentRef, reason: 'upload_failed' | 'fetch_failed'): void
  attachInlineImageObserver(): void
  detachInlineImageObserver(): void
  leavePictureUrls(): void
  resolveInlineCidsInDraft(): void
  /** Answers how many pictures of the quoted message the body shows. */
  inheritInlineImagesFromOrigin(origin: EmailRow): number
  rehydrateStorageBackedInlineImages(): void
  /** Shows a picture that the backend keeps. `image` cites it already. */
  reloadStoredPicture(image: HTMLImageElement, picture: StoredPicture): Promise<void>
  /** The selected picture, or its frame, may have changed. */
  followSelectedImage(): void
  selectClickedImage(target: EventTarget | null): boolean
  /** True when the key has removed the selected picture. */
  offerKeyToImage(event: KeyboardEvent): boolean
  /** The normalised Content-IDs of the pictures that the body shows. */
  collectCitedCidsFromEditor(): ReadonlySet<string>
  /** Of a draft that was prepared elsewhere. Answers how many of its copies the server can take from the original. */
  referToOriginalFiles(origin: EmailRow): number
  /** For a forward. Answers how many files of its message it has taken along. */
  inheritForwardedFiles(origin: EmailRow, citedCids: ReadonlySet<string>): number
  trackInlineWireAnomalies(): void
  postsToGroupConversation: ComputedRef<boolean>
  /** Once the answer to a group no longer is a post. */
  keepGroupInCopy(): void
  buildComposePayload(scheduledTime?: string): ComposeEmailData
  /** Answers whether the message may leave now. If not, the user is told why. */
  commitForSend(): boolean
  send(): Promise<void>
  /** What a host reads when it saves the message as a draft. */
  snapshot(): ComposeDraftSnapshot
  /** Waits for the names of recipients that are still looked up, at most this long. */
  settleRecipientNames(timeoutMs: number): Promise<void>

  sendCheck: ShallowUnwrapRef<SendCheckSession>
  sendCheckEnabled: ComputedRef<boolean>
  sendCheckBusy: Readonly<Ref<boolean>>
  /** Answers whether the message may be sent now. */
  reviewBeforeSend(intent?: SendCheckIntent): Promise<boolean>

  /** Every change of the body goes through it. Without an event for a change that a command has made. */
  onBodyInput(event?: Event): void
  /** `onBodyInput` ends with it: the host hears of the change, and a signature that arrives late stays away. */
  onBodyEdited(): void
  /** Brings `state.body` in step with the editor. A long quote takes time, so no key press waits for it. */
  syncBody(): void
  /** For the open translation, after each edit by the user. */
  readTranslatedBody(): void
  stopAutosave(): void
  resumeAutosave(): void
  bodyHasContent(): boolean
  refreshMentionTrigger(): void
  closeMentionPicker(): void
  /** True when the list of suggestions has used the key. */
  offerKeyToMentions(event: KeyboardEvent): boolean
  /** True when the key has moved the caret within a table. Its changes come through `onBodyInput` by themselves. */
  offerKeyToTables(event: KeyboardEvent): boolean
  /** Without a range at the caret. */
  openLinkPopover(range?: Range | null): void
  toggleLinkPopover(): void

  openAiWrite(trigger?: 'toolbar' | 'shortcut' | 'space'): void
  /** On an answer, or with the wish that the user has typed elsewhere. */
  fireAutoReplyOpenOnce(mode: ComposerMode): Promise<void>
  /** For a parked assistant that is back instead. */
  skipAutoReplyOpen(): void
  /** Once, and before the pictures of the body are bound. Settles with the panel. */
  restoreAiWriteState(): Promise<void>
  /** It decides where the caret is, and makes the message a changed one. */
  noteAcceptedAiText(): void
  /** When the user had written into the signature, undo brings `before` back, which is the body with it. */
  noteReplacedSignature(before: string, hasOwnWords: boolean): void
  /** Takes the last accepted answer of the assistant back, or over again. False when the draft has changed since. */
  stepThroughAnswers(step: 'undo' | 'redo'): boolean
  /** Does nothing while it is closed. */
  closeAiWrite(intent: AiWriteCommitIntent): void

  /** Puts a caret at the end of the body if it has the focus without one. */
  ensureSelectionAnchoredInEditor(): void
  /** Takes the caret out of the assistant's panel. */
  leavePanel(): void
  /** True when the key has selected all text, or moved the caret to its start. Only below the assistant's panel. */
  offerKeyToTextBelowPanel(event: KeyboardEvent): boolean
  /** Where the user goes on writing. */
  parkCaretBeforeSignature(): void
  /** Runs an editing command on the body. The keys of formatting are shortcuts and need nobody's help. */
  exec(command: string, value?: string): void
  clearFormatting(): void
  refreshActiveState(): void
  /** The last selection that lay in the body. */
  lastBodyRange(): Range | null
  /** Notes the present selection at once. Its own event comes too late for whoever gives the focus back. */
  rememberBodyRange(): void
  /** Gives the text the focus where another field has it, with what was selected there last. */
  enterBody(): void
  /** Tells the undo history of ruled lines that something else has changed the body. */
  noteBodyEdit(event?: Event): void
}>
