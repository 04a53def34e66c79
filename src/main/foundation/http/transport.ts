import type { RequestInit, Response, FormData as SentFormData } from 'undici'
import { networkStart } from '../network-start.ts'
import { connectionsFor } from './connections.ts'
import { FileForm } from './file-form.ts'
import { isLongUpload, streamUpload } from './upload-stream.ts'

export type RequestSettings = Readonly<{
  method?: string
  headers: Readonly<Record<string, string>>
  body?: RequestInit['body'] | FormData | FileForm
  signal?: AbortSignal | undefined
  redirect?: 'follow' | 'manual' | 'error'
  /** Called repeatedly while a large body is being sent. */
  onUpload?: () => void
}>

export type SendRequest = (url: string, settings: RequestSettings) => Promise<Response>

// Otherwise Node would keep the addresses of the first 250 requests, also after a sign-out.
performance.setResourceTimingBufferSize(0)

/** Sends only the cookies that the settings contain. */
export const sendRequest: SendRequest = async (
  url,
  { body = null, signal = null, onUpload, ...settings },
) => {
  await networkStart()
  // Loaded with the first request: the library is large, and the first window does not need it.
  const { fetch, FormData: SentForm } = await import('undici')
  const { headers } = settings
  const encodeBody = (): RequestInit => {
    if (body instanceof FileForm) return streamUpload(body.parts, headers, onUpload)
    if (isLongUpload(body)) return streamUpload([body], headers, onUpload)
    return { body: body instanceof FormData ? copyForm(body, new SentForm()) : body }
  }
  return fetch(url, {
    ...settings,
    ...encodeBody(),
    signal,
    credentials: 'omit',
    dispatcher: await connectionsFor(url),
  })
}

/** Copies a form, because the library accepts only its own kind. */
const copyForm = (form: FormData, sent: SentFormData): SentFormData => {
  for (const [name, value] of form) {
    if (typeof value === 'string') sent.append(name, value)
    else sent.append(name, value, value.name)
  }
  return sent
}
