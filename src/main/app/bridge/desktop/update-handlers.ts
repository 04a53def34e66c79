/*
 * Connects a window's update requests to the update service and to the app's location on disk.
 * Everything except the status goes through answer, so a thrown error reaches the window as a
 * failure in the envelope.
 */
import { appLocation } from '#main/foundation/app-location.ts'
import type { UpdateControls } from '#main/updates/update-types.ts'
import type { ShowMessageBox } from '#platform/windows/message-box.ts'
import { answer } from '../envelope.ts'
import type { HandlersOf } from '../registrar.ts'

export type UpdateServices = Readonly<{
  updateService: Pick<
    UpdateControls,
    'getStatus' | 'checkForUpdates' | 'downloadUpdate' | 'installUpdate' | 'openDownloadPage'
  >
  appWindows: Readonly<{ showMessageBox: ShowMessageBox }>
}>

export const updateHandlers = ({ updateService, appWindows }: UpdateServices) =>
  ({
    getStatus: () => updateService.getStatus(),
    check: () => answer(() => updateService.checkForUpdates()),
    download: () =>
      answer(async () => {
        // The service can report a failed download through its result. Without the throw below,
        // answer would wrap that as a success.
        const { success } = await updateService.downloadUpdate()
        if (!success) throw new Error('The update was not downloaded')
      }),
    install: () => answer(() => updateService.installUpdate()),
    openDownloadPage: (_window, entry) => answer(() => updateService.openDownloadPage(entry)),
    moveToApplications: () => answer(() => appLocation.moveToApplications(appWindows.showMessageBox)),
  }) satisfies HandlersOf<'update'>
