import { starts } from './outside';

type Command = [program: string, args: string[]];

/** Who shows a sentence on this kind of system, the first one found. */
function boxes(text: string, platform: NodeJS.Platform): Command[] {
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
    const script = "(New-Object -ComObject WScript.Shell).Popup($env:NOTICE, 0, 'Tamberlyn', 48)";
    return [['powershell', ['-NoProfile', '-WindowStyle', 'Hidden', '-Command', script]]];
  }
  return [
    ['zenity', ['--warning', '--no-markup', '--title=Tamberlyn', '--width=480', `--text=${text}`]],
    ['kdialog', ['--title', 'Tamberlyn', '--sorry', text]],
    ['xmessage', ['-center', '-title', 'Tamberlyn', text]],
  ];
}

/** Says something to a writer who has no window of the program before them. It stays when the program ends. */
export async function showNotice(text: string, platform = process.platform): Promise<void> {
  for (const [program, args] of boxes(text, platform))
    if (await starts(program, args, { NOTICE: text })) return;
}
