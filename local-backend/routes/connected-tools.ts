import { ok } from '../answers.ts'
import { userToken } from '../oauth/user-token.ts'
import { userRoute } from '../router.ts'

export default [
  userRoute('GET /api/personalization/get_installed_custom_tools', (_, store) =>
    ok({
      installed_custom_tools: store.sample ? { google_drive: true, sharepoint: true } : {},
      installed_mcp_tools: {},
      encrypted_dorov_id: store.of(userToken).value,
    }),
  ),
]
