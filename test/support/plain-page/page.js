if (location.hash === '#/floaters-overlay') showFloater();
else keepText();

/** A page with a text that is saved when its window closes. */
function keepText() {
  const text = document.getElementById('text');
  text.value = localStorage.getItem('text') ?? '';
  windowControls.onCloseRequest(async () => {
    if (text.value === 'silent') return;
    if (text.value === 'unsavable') {
      await windowControls.declineClose();
      document.title = 'Not saved';
    } else {
      localStorage.setItem('text', text.value);
      windowControls.confirmClose();
    }
  });
}

/** A page with one floater, a bubble of 60 pixels at position 200, 300. */
function showFloater() {
  document.body.innerHTML =
    '<button style="position:fixed;left:200px;top:300px;width:60px;height:60px;border-radius:50%">Ada</button>';
  const button = document.querySelector('button');
  button.onclick = () => {
    button.textContent = 'clicked';
  };
  floaterOverlay.updateHitTargets({ safeTop: 100, floaters: [{ id: 'ada', x: 200, y: 200, size: 60 }] });
}
