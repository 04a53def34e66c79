import { expect, test } from 'vitest'
import { redactText, redactUrlForLog } from './redact-url.ts'

test.each([
  ['{"error_code":"provider_error","code":503}', '{"error_code":"provider_error","code":503}'],
  ['{"code":"4/0AX4XfWh","access_token": "abc"}', '{"code":…,"access_token": …}'],
  [String.raw`{"message":"{\"token\":\"abc\"}"}`, String.raw`{"message":"{\"token\":…}"}`],
  [String.raw`{"url":"https:\/\/host\/a?sig=x\u0026se=1"}`, '{"url":"https://host/a?sig=…"}'],
  ['Authorization: Bearer abc.def', 'Authorization: …'],
  ['Your code 123456 or ABC123XYZ, anna@viriroro.example', 'Your code … or …, …'],
  ['request 30b77d4d-1d0e-4573-be5b-aa3427516da5', 'request 30b77d…'],
  [
    'one_word_of_more_parts_than_anybody_could_ever_count_in_all_ways=',
    'one_word_of_more_parts_than_anybody_could_ever_count_in_all_ways=',
  ],
  [
    'connect ECONNREFUSED 127.0.0.1:4870, ERR_SSL_SSLV3_ALERT',
    'connect ECONNREFUSED 127.0.0.1:4870, ERR_SSL_SSLV3_ALERT',
  ],
])('a text from outside keeps what has happened, without names and secrets: %s', (text, told) => {
  expect(redactText(text)).toBe(told)
})

test.each([
  [
    'https://anna:word@host:99/api/app_auth?provider=google&code=a%2Fb#token',
    'https://host:99/api/app_auth?provider=…&code=…',
  ],
  [
    'https://host/api/accounts/gmail-anna%40x.example/AAMkAGI2TG93AAA=',
    'https://host/api/accounts/…/AAMkAG…',
  ],
  ['https://host/api/orvisto/ls/files/Layoffs/Anna', 'https://host/api/orvisto/ls/files/…'],
  ['vedovud:auth?code=1', 'vedovud:auth?code=…'],
  ['nonsense', '(no address)'],
])('an address in the log shows its route and no secrets: %s', (address, told) => {
  expect(redactUrlForLog(address)).toBe(told)
})
