/** What the agent is told when a file can't be had; it passes on the gist to the user. */

/** Also for the file of another organisation: nothing may tell that it exists. */
export const INVALID_ID = '没有找到这份文件（id 要用工具回执或 cite 里给的那个）。'
export const NOTHING_NAMED = '要给 path（工作空间内的相对路径）或 id（cite 里的文件 id）其中之一。'
export const INVALID_PATH = '这个路径不对。要给工作空间内的相对路径，例如 "报告/季度总结.docx"。'
export const REGISTRATION_FAILED = '这份文件的版本没能登记，现在说不出它的状态。请稍后再试。'

export const NO_WORKSPACE = '这个会话没有绑定工作空间，找不到其中的文件。'
export const NOT_FOUND =
  '工作空间里没有这份文件。路径要从工作空间的根目录写起，可以先用 list_workspace_files 查准。'

const SYSTEM_FILE = '这是系统自己用的文件，不记版本，也不能定稿。'

/** By the reason that the files give. */
export const REFUSALS: Readonly<Record<string, string>> = {
  invalid_path: INVALID_PATH,
  system_path: SYSTEM_FILE,
  forbidden_segment: SYSTEM_FILE,
  credential_file: '这类文件可能存有密码或密钥，不记版本，也不能定稿。',
  no_workspace: NO_WORKSPACE,
  outside_workspace: '这份文件不在当前工作空间里。',
  not_found: NOT_FOUND,
  not_a_file: '这是一个文件夹，不是文件。',
  too_large: '这份文件太大，没有记版本。',
  register_failed: REGISTRATION_FAILED,
}
