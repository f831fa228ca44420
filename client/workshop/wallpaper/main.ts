// The wallpaper's entry: installs what its page expects of it and mounts into the root element.
import './wallpaper.css';

document.getElementById('root')!.textContent = '';
