// The least that a page needs to draw this many points: what the player is measured against.
export const barePage = points => `<!doctype html>
<body style="margin: 0; background: #05070a">
<div id="canvas-container"></div>
<script src="vendor/three.js"></script>
<script>
  const scene = new THREE.Scene();
  const camera = new THREE.PerspectiveCamera(45, innerWidth / innerHeight, 0.1, 100);
  camera.position.z = 6.6;
  const renderer = new THREE.WebGLRenderer({ alpha: true });
  renderer.setSize(innerWidth, innerHeight);
  document.getElementById('canvas-container').append(renderer.domElement);
  const geometry = new THREE.BufferGeometry();
  const positions = new Float32Array(${points} * 3).map(() => (Math.random() - 0.5) * 4.8);
  geometry.setAttribute('position', new THREE.BufferAttribute(positions, 3));
  const field = new THREE.Points(geometry, new THREE.PointsMaterial({ size: 0.03, color: '#9db8cf' }));
  scene.add(field);
  function animate() {
    requestAnimationFrame(animate);
    field.rotation.y += 0.002;
    renderer.render(scene, camera);
  }
  requestAnimationFrame(animate);
</script>`;
