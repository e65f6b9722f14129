/** Keeps secrets apart from every document that is shown or copied, each under a text reference. */
export interface SecretStore {
  readonly type: 'file' | 'keychain'
  getSecret(secretRef: string): Promise<string | null>
  /** Answers the reference. */
  setSecret(secretRef: string, value: string): Promise<string>
  /** A reference that isn't there is no error. */
  deleteSecret(secretRef: string): Promise<void>
  /** Whether a value that isn't empty is stored. */
  hasSecret(secretRef: string): Promise<boolean>
}
