import { startDetached } from './open-in-browser';

type Command = [program: string, args: string[]];

/** Commands that show a message box on this system, in the order in which they are tried. */
function messageBoxes(text: string, platform: NodeJS.Platform): Command[] {
  if (platform === 'darwin')
    return [
      [
        'osascript',
        [
          '-e',
          'on run argv',
          '-e',
          'display alert "Tamberlyn" message (item 1 of argv)',
          '-e',
          'end run',
          text,
        ],
      ],
    ];
  if (platform === 'win32') {
    // The text is passed as a variable, so that nothing in it can run as a command.
    const script = "(New-Object -ComObject WScript.Shell).Popup($env:NOTICE, 0, 'Tamberlyn', 48)";
    return [['powershell', ['-NoProfile', '-WindowStyle', 'Hidden', '-Command', script]]];
  }
  // The window of `xmessage` is as high as the text has lines, and would hide the end of a long one.
  const lines = text.replace(/(.{70}\S*) /g, '$1\n');
  return [
    ['zenity', ['--warning', '--no-markup', '--title=Tamberlyn', '--width=480', `--text=${text}`]],
    ['kdialog', ['--title', 'Tamberlyn', '--sorry', text]],
    ['xmessage', ['-center', '-title', 'Tamberlyn', lines]],
  ];
}

/** Shows a message to a writer who has no window of the program open. The box stays when the program ends. */
export async function showNotice(text: string, platform = process.platform): Promise<void> {
  for (const [program, args] of messageBoxes(text, platform))
    if (await startDetached(program, args, { NOTICE: text })) return;
}
