// Puts a composer together: one message that is being written. A new section is a file with one `createX(composer)`,
// and a line in the list below.

import { type InjectionKey, inject, provide, proxyRefs } from 'vue'
import { joinActions } from '#renderer/core/join-actions.ts'
import { createAiWriteAccept } from './ai-write/host/accept.ts'
import { createAiWriteContext } from './ai-write/host/context.ts'
import { createAiWriteAgentHandoff } from './ai-write/host/continue-in-agent.ts'
import { createAiWriteOpening } from './ai-write/host/open.ts'
import { createAiWriteParking } from './ai-write/host/parking.ts'
import { createAttachmentList } from './attachments/attachment-list.ts'
import { createAttachmentPreview } from './attachments/attachment-preview.ts'
import { createCarriedFiles } from './attachments/carried-files.ts'
import { createCloudAttachments } from './attachments/cloud-attachments.ts'
import { createFileIntake } from './attachments/file-intake.ts'
import { createFileUpload } from './attachments/file-upload.ts'
import { createForwardedFiles } from './attachments/forwarded-files.ts'
import { createLateUploads } from './attachments/late-uploads.ts'
import { createSavedAttachments } from './attachments/saved-attachments.ts'
import { type ComposerEmit, type ComposerInputs, createComposerContext } from './composer-context.ts'
import { createBodyClicks } from './editor/body-clicks.ts'
import { createBodyInput } from './editor/body-input.ts'
import { createBodyMentions } from './editor/body-mentions.ts'
import { createBodySelection } from './editor/body-selection.ts'
import { createBodySync } from './editor/body-sync.ts'
import { createCaretPlacement } from './editor/caret-placement.ts'
import { createEditingKeys } from './editor/editing-keys.ts'
import { createBodyLinks } from './editor/links/body-links.ts'
import { createPasteAndDrop } from './editor/pasting/paste-and-drop.ts'
import { createBodyTables } from './editor/tables/body-tables.ts'
import { createTextBelowPanel } from './editor/text-below-panel.ts'
import { offerComposerShortcuts } from './format/composer-shortcuts.ts'
import { createFormatCommands } from './format/format-commands.ts'
import { createComposePayload } from './message/compose-payload.ts'
import { createComposeSend } from './message/compose-send.ts'
import { createLifecycle } from './message/composer-lifecycle.ts'
import { createDiscardQuestion } from './message/discard-question.ts'
import { createDraftChanges } from './message/draft-changes.ts'
import { createDraftSnapshot } from './message/draft-snapshot.ts'
import { createFromIdentity } from './message/from-identity.ts'
import { createFromMenu } from './message/from-menu.ts'
import { createInitialFill } from './message/initial-fill.ts'
import { createSendReadiness } from './message/send-readiness.ts'
import { createWireBody } from './message/wire-body.ts'
import { createBrokenPictures } from './pictures/broken-pictures.ts'
import { createImageBinding } from './pictures/image-binding.ts'
import { createImagePlaceholder } from './pictures/image-placeholder.ts'
import { createImageSelection } from './pictures/image-selection.ts'
import { createImageWatcher } from './pictures/image-watcher.ts'
import { createPictureUrls } from './pictures/picture-urls.ts'
import { createGroupInCopy } from './recipients/group-in-copy.ts'
import { createRecipientMoves } from './recipients/recipient-moves.ts'
import { createRecipientNaming } from './recipients/recipient-naming.ts'
import { createComposerCheck } from './send-check/composer-check.ts'
import { createSendCheckAgentHandoff } from './send-check/continue-in-agent.ts'
import { createSignatureChange } from './signatures/signature-change.ts'
import { createTemplateInsert } from './templates/template-insert.ts'
import { createTranslateOverlay } from './translate/translate-overlay.ts'

/**
 * Creates the composer of one message. Its watchers and listeners end with the calling scope. Refs are unwrapped, as on
 * a store: do not destructure them.
 */
export const createComposer = (inputs: Readonly<ComposerInputs>, emit: ComposerEmit) => {
  // The shared part that each section builds on; `createBodyClicks`, for one, takes `state`,
  // `editor` and `emit` from it. It is made once per call, so two composers on the same page get a
  // context each, and it has to exist before the sections are joined.
  const context = createComposerContext(inputs, emit)
  // A section reaches the others through the `actions` of the composer it is given and names those
  // it needs in its parameter type. `createBodyClicks` stands behind `createImageSelection` and
  // `createBodyLinks` here, yet it would not matter to its click handler: that looks up
  // `actions.selectClickedImage` and `actions.openLinkPopover` when a click arrives. A section
  // that used an action while it is being created would depend on its place in the list.
  const actions = joinActions(context, [
    createFromIdentity,

    // The text.
    createBodyInput,
    createWireBody,
    createBodySync,
    createCaretPlacement,
    createBodySelection,
    createFormatCommands,
    createBodyMentions,
    createBodyLinks,
    createBodyTables,

    // Files, and the pictures in the text.
    createAttachmentList,
    createBrokenPictures,
    createFileUpload,
    createCarriedFiles,
    createLateUploads,
    createForwardedFiles,
    createSavedAttachments,
    createAttachmentPreview,
    createPictureUrls,
    createImageBinding,
    createImagePlaceholder,
    createFileIntake,
    createCloudAttachments,
    createImageSelection,
    createImageWatcher,

    // What fills the text.
    createInitialFill,
    createPasteAndDrop,
    createTemplateInsert,

    // The assistant, and the signature that waits for it.
    createAiWriteContext,
    createAiWriteOpening,
    createTextBelowPanel,
    createAiWriteAccept,
    createSignatureChange,
    createAiWriteParking,
    createAiWriteAgentHandoff,

    // Clicks and keys in the text.
    createBodyClicks,
    createEditingKeys,

    // Whom the message goes to, and another sender.
    createRecipientMoves,
    createRecipientNaming,
    createFromMenu,

    // The draft.
    createComposePayload,
    createGroupInCopy,
    createDraftChanges,
    createDraftSnapshot,
    createDiscardQuestion,
    createTranslateOverlay,

    // The send.
    createSendReadiness,
    createComposerCheck,
    createSendCheckAgentHandoff,
    createComposeSend,

    createLifecycle,
  ])
  // Runs after the join because it needs the finished actions. They are passed under the key
  // `actions`, the same shape that a section reads, whereas the object returned below has them at
  // its top level.
  offerComposerShortcuts({ ...context, actions })
  // Both objects are spread into one, so a component calls `composer.onEditorClick(event)` with no
  // `actions` in between. The actions come last: one that had the name of a context field would
  // hide that field. `proxyRefs` unwraps just the top level, where reading a ref's field gives its
  // present value and assigning to it sets the ref. A destructured field would be a copy of the
  // value at that moment.
  return proxyRefs({ ...context, ...actions })
}

/**
 * Taken from the factory, so the type follows what is returned there, with the refs already
 * unwrapped, and there is no second list of members to keep in step.
 */
export type Composer = ReturnType<typeof createComposer>

/**
 * Not exported, so other modules have to go through `provideComposer` and `useComposer`. The
 * symbol cannot collide with another key, and `InjectionKey` lets `inject` return a typed
 * composer.
 */
const COMPOSER: InjectionKey<Composer> = Symbol('composer')

/**
 * Has to be called during the setup of a component, as Vue ties the value to the current instance.
 * The components below it receive the composer; the providing component itself does not, since
 * `inject` starts at the parent. A composer provided further down hides this one for its own
 * descendants.
 */
export const provideComposer = (composer: Composer): void => provide(COMPOSER, composer)

/** The composer around the calling component. */
export const useComposer = (): Composer => {
  // Like `provide`, this works during setup and not in a later callback, where Vue no longer knows
  // the calling component. With no composer above, it gives `undefined`.
  const composer = inject(COMPOSER)
  // Fails during setup, where the misplaced component is still easy to find, and spares callers a
  // check for `undefined`.
  if (!composer) throw new Error('This component only works inside a composer')
  return composer
}
