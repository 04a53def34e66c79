import { onMounted, type ShallowRef, shallowRef } from 'vue'
import { callMainPlain, listenToMain } from '#renderer/core/bridge.ts'
import type { UpdateStatus } from '#shared/types/update-status.ts'

/** Returns the state of the update, undefined until the main process has answered. */
export const useUpdateStatus = (): Readonly<ShallowRef<UpdateStatus | undefined>> => {
  const status = shallowRef<UpdateStatus>()
  listenToMain(main =>
    main.update?.onStatus(pushed => {
      status.value = pushed
    }),
  )
  onMounted(async () => {
    const present = await callMainPlain(main => main.update?.getStatus())
    // What was pushed in the meantime is newer.
    if (present.success) status.value ??= present.data
  })
  return status
}
