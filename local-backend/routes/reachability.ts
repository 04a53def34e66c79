import { route } from '../router.ts'

/** Applications that have lost the network request this file until they get an answer. */
export default [
  route('GET /robots.txt', () => ({
    status: 200,
    headers: { 'content-type': 'text/plain' },
    body: 'User-agent: *\nDisallow: /\n',
  })),
]
