import { json } from '../answers.ts'
import { route } from '../router.ts'
import { sessionIdOf, sessions } from '../sessions.ts'

export default [
  /**
   * Returns the signed-in user. Applications ask at every start and after a refused request, also before
   * anybody has signed in.
   */
  route('GET /api/is_login', (_, { signedIn }) => {
    const user = signedIn()?.user
    const gates = { gk_vedovud_login_select: true }
    if (!user) return json({ status: 1, message: 'not logged in', data: { is_login: false, ...gates } })
    const account = { dorov_id: user.id, dorov_email: user.email, dorov_name: user.name }
    return json({
      status: 0,
      data: {
        is_login: true,
        ...account,
        ...gates,
        gk_ai_inbox_schedule_send: true,
        gk_live_room: true,
        gk_vedovud_signature_inject: true,
      },
    })
  }),

  route('POST /api/logout', (request, { signedIn }) => {
    signedIn()?.of(sessions).end(sessionIdOf(request))
    return json({ status: 0 })
  }),
]
