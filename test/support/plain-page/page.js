/** The smallest page that keeps what a writer types: it saves when its window is about to close. */
const text = document.getElementById('text');
text.value = localStorage.getItem('text') ?? '';

windowControls.onCloseRequest(async () => {
  if (text.value === 'unsavable') {
    await windowControls.declineClose();
    document.title = 'Not saved';
  } else {
    localStorage.setItem('text', text.value);
    windowControls.confirmClose();
  }
});
