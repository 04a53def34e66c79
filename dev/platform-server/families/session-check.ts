import { json } from '../answers.ts'
import { route } from '../routes.ts'
import { sessions } from '../sessions.ts'

/** Whose session this is: asked at every start, and when a request was refused. */
export default [
  route('GET /api/is_login', (request, store) => {
    const user = store.of(sessions).userOf(request)
    if (!user) return json({ status: 1, message: 'not logged in', data: { is_login: false } })
    return json({
      status: 0,
      data: { is_login: true, dorov_id: user.id, dorov_email: user.email, dorov_name: user.name },
    })
  }),
]
