// Lists and resolves files in cloud drives for messages that are being written. Each drive has a file beside
// this one.

import { joinOperations } from '#shared/join-operations.ts'
import { connectedSources } from './connected-sources.ts'
import { googleDrive } from './google-drive.ts'
import { orvisto } from './orvisto.ts'
import { sharePoint } from './sharepoint.ts'

export const createCloudFilesService = joinOperations({ connectedSources, googleDrive, orvisto, sharePoint })

export type CloudFilesService = ReturnType<typeof createCloudFilesService>
