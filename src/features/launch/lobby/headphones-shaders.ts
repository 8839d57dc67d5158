/**
 * Two GLSL programs: the first turns each corner and sets it in perspective, the second lights
 * each pixel. The varyings must have the same names in both, and the attributes and uniforms the
 * names that the drawing code looks up. Lights are compared with turned normals, so they stand
 * still while the headphones move. Depth runs from -1 at a distance of 1 to 1 at 10. How metallic
 * a pixel looks depends on the red of its colour.
 */
export const CORNER_SHADER = `
attribute vec3 place, normal, color;
uniform mat3 rotation;
uniform float aspect;
varying vec3 at, facing, paint;
void main() {
  at = rotation * place;
  facing = rotation * normal;
  paint = color;
  float away = 5.8 - at.z;
  gl_Position = vec4(at.x * 3.6 / aspect, (at.y - 0.12) * 3.6, (11.0 * away - 20.0) / 9.0, away);
}`

/** Gold shines, cushions and band are woven. */
export const LIGHT_SHADER = `
precision highp float;
varying vec3 at, facing, paint;
void main() {
  vec3 normal = normalize(gl_FrontFacing ? facing : -facing);
  vec3 view = normalize(vec3(0.0, 0.0, 6.0) - at);
  vec3 key = normalize(vec3(-3.0, 4.0, 4.0));
  vec3 fill = normalize(vec3(4.0, 1.0, 2.0));
  vec3 edge = normalize(vec3(1.0, 3.0, -3.0));
  float metal = smoothstep(0.2, 0.5, paint.r);
  vec3 light = paint * (0.34 + 0.55 * max(dot(normal, key), 0.0) + 0.24 * max(dot(normal, fill), 0.0));
  light += vec3(1.0, 0.94, 0.83) * pow(max(dot(normal, normalize(key + view)), 0.0), 24.0) * mix(0.05, 0.3, metal);
  light += vec3(0.85, 0.91, 1.0) * pow(max(dot(normal, normalize(fill + view)), 0.0), 90.0) * metal * 0.42;
  light += vec3(0.58, 0.65, 0.77) * max(dot(normal, edge), 0.0) * 0.14;
  light += vec3(0.65, 0.73, 0.85) * pow(1.0 - max(dot(normal, view), 0.0), 4.0) * 0.08;
  light *= 1.0 + (1.0 - metal) * sin(340.0 * at.y) * sin(340.0 * at.z) * 0.035;
  gl_FragColor = vec4(light, 1.0);
}`
