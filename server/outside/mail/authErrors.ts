/** What a user reads when their mailbox can't be used, by the code of the failure. */
export const AUTH_ERROR_MESSAGES: Readonly<Record<string, string>> = {
  auth_failed: '邮箱没有接受这个密码或授权码，请重新授权',
  smtp_disabled: '邮箱还没有开启 SMTP 服务，请在邮箱的网页版里打开它',
  timeout: '连接邮箱服务器超时，请稍后再试',
  tls_failed: '无法与邮箱服务器建立加密连接',
  address_mismatch: '登录的邮箱与绑定的地址不一致',
  login_email_unverified: '登录邮箱还没有验证',
  invalid_address: '邮箱地址不正确',
  send_failed: '邮箱暂时不能发信，请检查授权后再试',
}
