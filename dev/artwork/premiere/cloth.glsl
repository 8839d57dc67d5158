// Velvet and gold, lit by lamps at the foot of the stage. A picture gives draw(), from (0, 0) at its upper left corner.

uniform vec2 size;
out vec4 pixel;

const float PI = 3.14159265;

float hash(vec2 p) {
  vec3 q = fract(vec3(p.xyx) * .1031);
  q += dot(q, q.yzx + 33.33);
  return fract((q.x + q.y) * q.z);
}

float noise(vec2 p) {
  vec2 cell = floor(p), f = p - cell;
  f = f * f * (3. - 2. * f);
  return mix(mix(hash(cell), hash(cell + vec2(1, 0)), f.x), mix(hash(cell + vec2(0, 1)), hash(cell + 1.), f.x), f.y);
}

/** `slope` is how the cloth rises to the right and downwards, `height` how far it stands out, from 0 to 1. */
vec3 velvet(vec2 slope, float height, float low) {
  vec3 n = normalize(vec3(-slope, 1));
  float above = max(dot(n, normalize(vec3(-.45, -.5, .75))), 0.);
  float below = max(dot(n, normalize(vec3(.35, .75, .55))), 0.);
  // Its hairs catch the light where one looks along them.
  float sheen = pow(1. - n.z, 1.6);
  vec3 cloth = vec3(.5, .012, .026) * (.1 + .85 * above + .2 * sheen);
  cloth += vec3(1, .2, .09) * below * (.1 + .38 * low * low) * (.45 + sheen);
  return cloth * mix(.1, 1., height);
}

vec3 gold(vec2 slope, float height) {
  vec3 n = normalize(vec3(-slope, 1));
  float above = max(dot(n, normalize(vec3(-.5, -.7, .7))), 0.);
  float below = max(dot(n, normalize(vec3(.3, .8, .4))), 0.);
  return vec3(.86, .44, .1) * (.08 + .7 * above + .32 * below) * mix(.3, 1., height) + vec3(1, .8, .46) * pow(above, 18.) * .8;
}

vec4 draw(vec2 p);

void main() {
  vec4 sum = vec4(0);
  for (int i = 0; i < 16; i++) {
    vec2 at = vec2(gl_FragCoord.x, size.y - gl_FragCoord.y) - .5 + (vec2(i % 4, i / 4) + .5) / 4.;
    vec4 color = draw(at);
    sum += vec4(color.rgb * color.a, color.a);
  }
  vec3 light = sum.rgb / max(sum.a, .001);
  pixel = vec4(pow(clamp(light, 0., 1.), vec3(1. / 2.2)) * sum.a / 16., sum.a / 16.);
}
