/** Result of every service operation that a window calls. `data` is never absent on success. */
export type IpcResult<T> =
  Readonly<{ success: true; data: T }> | Readonly<{ success: false; error: IpcError }>

/** What a window learns about a failure. Each service adds the fields that its screens need. */
export type IpcError = Readonly<{
  message: string
  code?: string
  status?: number
  [extra: string]: unknown
}>
