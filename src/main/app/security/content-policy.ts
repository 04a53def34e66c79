import { LOGIN_ENDPOINTS } from '#main/foundation/login-endpoints.ts'
import { AGENT_FILE_SCHEME, ATTACHMENT_SCHEME } from '#shared/bridge/own-schemes.ts'
import { allowedStrovaneOrigins } from '../embedded-page/origins.ts'

const backendOrigins = LOGIN_ENDPOINTS.flatMap(({ origins }) => [origins.production, origins.development])
const OWN_FILES = `${ATTACHMENT_SCHEME}: ${AGENT_FILE_SCHEME}:`

/**
 * The content security policy of the UI's documents. Scripts are loaded only from the built files: none from another
 * origin, none inside a page, and no `eval`. Pictures and fonts may come from anywhere, because mails contain them.
 */
export const contentSecurityPolicy = [
  "default-src 'self'",
  "script-src 'self'",
  "style-src 'self' 'unsafe-inline'",
  `img-src 'self' data: blob: http: https: ${OWN_FILES}`,
  "font-src 'self' data: http: https:",
  `media-src 'self' data: blob: http: https: ${AGENT_FILE_SCHEME}:`,
  // The composer reads a pasted picture from its `data:` or `blob:` address.
  `connect-src 'self' data: blob: ${backendOrigins.join(' ')} http://127.0.0.1:* http://localhost:* ${AGENT_FILE_SCHEME}:`,
  `frame-src 'self' blob: ${OWN_FILES} ${[...allowedStrovaneOrigins()].join(' ')}`,
  "object-src 'none'",
  "base-uri 'none'",
  "form-action 'none'",
  "frame-ancestors 'none'",
].join('; ')
