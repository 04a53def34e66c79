/** The address for crash and error reports, whatever endpoint the user signs in to. */
const REPORT_URL = 'https://report.viriroro.example/'

/** Lists the addresses of the backend. Words in braces are placeholders. */
export const buildUrlConfig = (origin: string) => ({
  loginURL: `${origin}/api/login?_from=vedovud_desktop&json_response=1`,
  googleLoginURL: `${origin}/api/app_login?provider=google&from=vedovud_desktop`,
  appleLoginURL: `${origin}/api/app_login?provider=apple&from=vedovud_desktop`,
  loginSelectURL: `${origin}/login/select`,
  authCallbackURL: `${origin}/api/auth?json_response=1`,
  appAuthURL: `${origin}/api/app_auth?json_response=1&from=vedovud_desktop&provider={provider}&code={code}`,
  userInfoURL: `${origin}/api/is_login`,
  logoutURL: `${origin}/api/logout`,
  apiTokenListURL: `${origin}/api/api_tokens/list`,
  apiTokenCreateURL: `${origin}/api/api_tokens/create`,
  oauthRedirectBaseURL: origin,
  updateBaseURL: `${origin}/api/vedovud/checkupdate/{channel}/`,
  feedbackURL: `${origin}/api/feedback`,
  reportURL: REPORT_URL,
  trackingURL: `${origin}/api/tracking/`,
  httpDomain: origin,
})

export type UrlConfig = Readonly<ReturnType<typeof buildUrlConfig>>
