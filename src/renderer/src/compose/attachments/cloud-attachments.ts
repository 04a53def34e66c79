// Attaches files from a cloud drive. The drive hands them to the backend, so no bytes pass through this device.

import { shallowRef } from 'vue'
import { callMain } from '#renderer/core/bridge.ts'
import { chooseFiles } from '#renderer/core/choose-files.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { messageOf } from '#shared/outside-values.ts'
import type { CloudFileEntry, CloudFileSource } from '#shared/types/cloud-files.ts'
import type { ComposeAttachmentRef } from '#shared/types/compose.ts'
import type { ComposerContext } from '../composer-context.ts'
import type { createAttachmentList } from './attachment-list.ts'
import { UNKNOWN_TYPE } from './attachment-list.ts'
import { newClientId } from './client-id.ts'
import type { createFileIntake } from './file-intake.ts'
import { createSizeLimit } from './size-limit.ts'

type Needed = typeof createAttachmentList | typeof createFileIntake

export const createCloudAttachments = ({ state, log, actions }: ComposerContext<Needed>) => {
  // A refused or thrown request is caught here and becomes a failed entry, so one bad file does
  // not end the common wait in attachCloudFiles for the others.
  const resolveCloudOne = async (entry: ComposeAttachmentRef, row: CloudFileEntry): Promise<void> => {
    try {
      const answer = await requestFile(row)
      if (!answer.success || !answer.data)
        throw new Error((!answer.success && answer.error.message) || 'cloud attachment resolve failed')
      const { filename, mimeType, size, storageUrl, orvistoFileId, orvistoPath } = answer.data
      actions.changeAttachment(entry.clientId, {
        // Google exports its own documents, whose name, type and size then change.
        filename: filename || entry.filename,
        mimeType: mimeType || entry.mimeType,
        size: size || entry.size,
        storageUrl,
        orvistoFileId: orvistoFileId ?? null,
        orvistoPath: orvistoPath ?? null,
        status: 'uploaded',
        error: null,
      })
    } catch (error) {
      // The entry and the log get the reason itself, while the reported message is a translated
      // sentence led by the file's name.
      const reason = messageOf(error)
      actions.changeAttachment(entry.clientId, { status: 'failed', error: reason })
      log.warn(`cloud attachment resolve failed reason:${reason}`)
      actions.reportAttachmentErrors(`${row.name}: ${i18n.global.t('compose.attachFrom.resolveFailed')}`)
    }
  }

  /** The drive whose picker is open. */
  const openDrive = shallowRef<CloudFileSource | null>(null)

  return {
    openDrive,

    // Local files go to the intake as soon as they are chosen. A drive only sets openDrive;
    // nothing is attached until attachCloudFiles gets the rows.
    attachFromSource(source: 'local' | CloudFileSource): void {
      if (source === 'local') chooseFiles('', files => void actions.processFiles(files))
      else openDrive.value = source
    },

    /** Settles when each file has arrived or failed. */
    async attachCloudFiles(rows: readonly CloudFileEntry[]): Promise<void> {
      // Comes before the check for an empty choice, so the picker closes in that case too, without
      // counting as a change by the user.
      openDrive.value = null
      if (rows.length === 0) return
      state.userTouchedAttachments = true
      // Built from the list as it is before the new entries join it. Refused rows are dropped
      // before any request goes out.
      const limit = createSizeLimit(state.attachments, state.fromAccountId)
      const added = rows
        .map(row => ({ row, entry: entryOfCloudFile(row) }))
        .filter(({ entry }) => limit.admit(entry))
      // The entries must be listed before the requests start, because resolveCloudOne reports its
      // outcome by client id.
      state.attachments = [...state.attachments, ...added.map(({ entry }) => entry)]
      // Read after the filter has run, since the refusals gather there. With none, the null also
      // clears an earlier message.
      state.attachmentError = [...limit.refusals].join('\n') || null
      await Promise.all(added.map(({ entry, row }) => resolveCloudOne(entry, row)))
    },
  }
}

/**
 * A missing size becomes 0 and a missing type UNKNOWN_TYPE until the answer brings better ones.
 */
const entryOfCloudFile = ({ name, mimeType, size, source }: CloudFileEntry): ComposeAttachmentRef => ({
  clientId: newClientId(),
  filename: name,
  mimeType: mimeType || UNKNOWN_TYPE,
  size: size || 0,
  status: 'uploading',
  cloudSource: source,
})

const requestFile = (row: CloudFileEntry) => {
  const {
    name: filename,
    mimeType,
    size,
    path,
    fileId,
    driveFileId = '',
    webUrl,
    driveId = '',
    itemId = '',
  } = row
  // Each drive finds a file in its own way: Orvisto by path and fileId, Google Drive by one id,
  // SharePoint by the pair of drive and item.
  return callMain(main => {
    if (row.source === 'orvisto')
      return main.cloudFiles?.resolveOrvisto({ path, fileId, filename, mimeType, size })
    // The id comes from the row's driveFileId, although the request calls it fileId.
    if (row.source === 'gdrive')
      return main.cloudFiles?.resolveGoogleDrive({ fileId: driveFileId, filename, mimeType, webUrl })
    return main.cloudFiles?.resolveSharePoint({ driveId, itemId, filename, mimeType })
  })
}
