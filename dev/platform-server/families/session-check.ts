import { json } from '../answers.ts'
import { userRoute } from '../sessions.ts'

/** Whose session this is: asked at every start, and when a request was refused. */
export default [
  userRoute('GET /api/is_login', (_request, _store, user) =>
    json({
      status: 0,
      data: { is_login: true, dorov_id: user.id, dorov_email: user.email, dorov_name: user.name },
    }),
  ),
]
