import type { Processes, Variables } from '../../../server/base/processes/processes.ts'
import type { Platform } from '../platform.ts'

type Dialogs = Pick<Platform, 'showErrorBox' | 'ask' | 'chooseFolder'>

/** The desktop's own dialogs. They stand by themselves: none of them can be tied to a browser's window. */
export function createDialogs(processes: Processes, variables: Variables, home: string): Dialogs {
  async function show(...args: string[]): Promise<{ isAgreed: boolean; text: string }> {
    const { code, stdout, stderr } = await processes.run('zenity', args, { variables })
    const complaint = stderr.toString().trim()
    // One is for the other button and for a dismissed dialog, but also for a screen that is gone.
    const isShown = code === 0 || (code === 1 && !/open display/i.test(complaint))
    if (!isShown) throw new Error(`No dialog could be shown: ${complaint}`)
    return { isAgreed: code === 0, text: stdout.toString() }
  }

  return {
    async showErrorBox(title, text) {
      await show('--error', '--no-markup', `--title=${title}`, `--text=${text}`, '--width=480')
    },

    async ask({ kind, title = 'KavroTembry', message, detail, buttons: [first, second] }) {
      const { isAgreed } = await show(
        ...['--question', '--no-markup', `--title=${title}`, `--icon-name=dialog-${kind}`],
        `--text=${detail ? `${message}\n\n${detail}` : message}`,
        // Dismissing it counts as "cancel", which therefore has to be the first button.
        ...[`--ok-label=${second}`, `--cancel-label=${first}`, '--default-cancel', '--width=420'],
      )
      return isAgreed ? 1 : 0
    },

    async chooseFolder({ buttonLabel }) {
      const where = `--filename=${home}/`
      const { isAgreed, text } = await show(
        '--file-selection',
        '--directory',
        `--title=${buttonLabel}`,
        where,
      )
      return isAgreed ? text.replace(/\n$/, '') || null : null
    },
  }
}
