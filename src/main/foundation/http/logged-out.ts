import { recordOf } from '#shared/outside-values.ts'

const LOGGED_OUT_CODE = 'not_logged_in'

const isFilled = (value: unknown): boolean => typeof value === 'string' && value.trim() !== ''

/** Whether the backend says that the session is over. A response that names the user never says so. */
export const isLoggedOutAnswer = (body: unknown): boolean => {
  const { status, error, error_code: errorCode, code, data } = recordOf(body)
  if ([status, error, errorCode, code].includes(LOGGED_OUT_CODE)) return true
  const { is_login: isLogin, dorov_id: id, dorov_email: email } = recordOf(data)
  return typeof status === 'number' && status !== 0 && isLogin === false && !isFilled(id) && !isFilled(email)
}
